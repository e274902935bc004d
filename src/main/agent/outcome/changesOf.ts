import { existsSync } from 'node:fs'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { entryPathOf, realPathOf } from '../../base/files/paths'
import type { Version } from '../../workspace/history/ChangeLog'
import { backupServiceIfAny, type FileStates } from '../../workspace/history/FileBackupService'
import { createdIn } from './evidence'

/** A file that some calls have written, moved or deleted. */
export interface TouchedFile {
  path: string
  /** The state before the first of these calls: null if there was no file, undefined if it is unknown. */
  before: Version | null | undefined
  after: Version | null | undefined
  /** Whether the file's content, place or permissions differ from that state in the end. */
  isChanged: boolean
}

/** Returns the files that calls have written, moved or deleted. A moved file has two paths. */
export async function touchedFiles(records: readonly ToolExecutionRecord[]): Promise<TouchedFile[]> {
  const ids = records.flatMap(({ changeIds = [] }) => changeIds)
  const states = ids.length > 0 ? await backupServiceIfAny()?.statesOver(ids) : undefined
  return [...createdIn(records)].map(([path, isNew]) => {
    const state = stateAt(path, states)
    const before = isNew ? null : state?.before
    const after = existsSync(path) ? state?.after : null
    const isChanged = before === undefined || after === undefined || !isSame(before, after)
    return { path, before, after, isChanged }
  })
}

/**
 * Returns the paths of the files that differ between the beginning and the end of the calls. An edit that was taken
 * back, or a file that was created and deleted again, is no change.
 */
export async function changesOf(records: readonly ToolExecutionRecord[]): Promise<string[]> {
  return (await touchedFiles(records)).flatMap(({ path, isChanged }) => (isChanged ? [path] : []))
}

/** The history of files knows only paths without links. */
const stateAt = (path: string, states: Map<string, FileStates> | undefined): FileStates | undefined =>
  states && (states.get(path) ?? states.get(entryPathOf(path)) ?? states.get(realPathOf(path)))

function isSame(before: Version | null, after: Version | null): boolean {
  if (!before || !after) return before === after
  if (before.link !== undefined || after.link !== undefined) return before.link === after.link
  const isSameFile = before.inode === after.inode && before.modified === after.modified
  const isSameContent =
    before.copy !== undefined && after.copy !== undefined ? before.copy === after.copy : isSameFile
  return isSameContent && before.size === after.size && before.mode === after.mode
}
