import { backupServiceIfAny } from '../../../workspace/history/FileBackupService'
import { readText } from '../../../workspace/files/readText'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { type TouchedFile, touchedFiles } from '../../outcome/changesOf'
import { findFileErrors } from './findFileErrors'

/** Returns the errors in a file that it didn't have before the task. */
export async function newFileErrors({ path, before }: TouchedFile): Promise<string[]> {
  const text = await readText(path).catch(() => undefined)
  const found = text ? await findFileErrors(path, text.content) : []
  if (found.length === 0) return []
  const former = await backupServiceIfAny()?.textOf(before)
  const known = former ? await findFileErrors(path, former) : []
  return found.filter(({ kind }) => !known.some((fault) => fault.kind === kind)).map(({ text }) => text)
}

/** Returns the errors that are left in a file that the task has written before. */
export async function remainingErrors(
  path: string,
  earlier: readonly ToolExecutionRecord[],
): Promise<string[]> {
  const writes = earlier.filter(({ changedFiles }) => changedFiles?.includes(path))
  const file = (await touchedFiles(writes)).find((touched) => touched.path === path)
  return file ? newFileErrors(file) : []
}
