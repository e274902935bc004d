import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { entryPathOf } from '../../../base/files/paths'
import { backupServiceIfAny } from '../../../workspace/history/FileBackupService'
import { touchedFiles } from '../../outcome/changesOf'

/**
 * Returns the contents that the changed files had before the calls, and before the stopped tasks whose work the calls
 * continue: null if the file didn't exist, undefined if the content is unknown.
 */
export async function textsBefore(
  records: readonly ToolExecutionRecord[],
  stoppedTasks: readonly string[] = [],
): Promise<Map<string, string | null | undefined>> {
  const texts = new Map<string, string | null | undefined>()
  const backups = backupServiceIfAny()
  for (const [path, { before }] of (await backups?.statesOverTasks(stoppedTasks)) ?? [])
    texts.set(path, await backups?.textOf(before))
  for (const { path, before } of await touchedFiles(records)) {
    const place = entryPathOf(path)
    if (texts.has(place)) texts.set(path, texts.get(place))
    else texts.set(path, before ? await backups?.textOf(before) : (before ?? toldText(path, records)))
  }
  return texts
}

/** Returns the text that the first call for a file has recorded. */
function toldText(path: string, records: readonly ToolExecutionRecord[]): string | null | undefined {
  const first = records.find(({ changedFiles }) => changedFiles?.includes(path))
  return first?.changedFiles?.length === 1 ? first.beforeContent : undefined
}
