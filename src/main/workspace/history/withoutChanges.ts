import { chmod, lstat, rm, rmdir, symlink } from 'node:fs/promises'
import { mergeTexts } from '../../../shared/text/diff/mergeTexts'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { writeWhole } from '../../base/files/writeWhole'
import { decodeText, encodeText, textOf } from '../files/textFormat'
import type { Backup, BackupHistory } from './BackupHistory'

/** One write to a file. */
export interface Change {
  history: BackupHistory
  backup: Backup
}

/** A file at one moment; with neither content nor link there is none. */
interface FileState {
  content?: Buffer
  mode?: number
  link?: string
}

/**
 * What the file would be without these changes of it (oldest first): what others changed stays. Undefined when
 * they changed the same places.
 */
export async function withoutChanges(
  changes: readonly Change[],
  current: Buffer | undefined,
): Promise<FileState | undefined> {
  let state: FileState = { content: current }
  for (const change of changes.toReversed()) {
    const before = await stateBefore(change)
    const after = await change.history.contentAfter(change.backup)
    if (isSame(state.content, after)) {
      state = before
      continue
    }
    const content = takeBack(state.content, before.content, after)
    if (!content) return undefined
    state = { content }
  }
  return state
}

export async function stateBefore({ history, backup }: Change): Promise<FileState> {
  const { mode, link } = backup
  return link === undefined ? { content: await history.contentBefore(backup), mode } : { link }
}

export async function putBack(file: string, { content, mode, link }: FileState): Promise<void> {
  const found = await lstat(file).catch(ignoreAbsent)
  // A folder that stands in the way is only taken away when nothing lies in it.
  if (found?.isDirectory()) await rmdir(file)
  else if (!content || found?.isSymbolicLink()) await rm(file, { force: true })
  // A file that was closed to its owner can't be written before it is open again.
  if (content && found?.isFile() && mode !== undefined) await chmod(file, mode).catch(() => {})
  if (content) return writeWhole(file, content, mode)
  if (link !== undefined) await symlink(link, file)
}

export function isSame(one: Buffer | undefined, other: Buffer | undefined): boolean {
  return one && other ? one.equals(other) : one === other
}

/** A text without the change from `before` to `after`. */
function takeBack(
  content: Buffer | undefined,
  before: Buffer | undefined,
  after: Buffer | undefined,
): Buffer | undefined {
  if (!content || !before || !after) return undefined
  const { text, format } = decodeText(content)
  if (!format || text.includes('\0')) return undefined
  const merged = mergeTexts(textOf(after), text, textOf(before))
  return merged === undefined ? undefined : encodeText(merged, format)
}
