import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { backupServiceIfAny } from '../../../workspace/history/FileBackupService'
import { touchedFiles } from '../../outcome/changesOf'

/**
 * Returns the contents that the changed files had before the calls: null if the file didn't exist, undefined if the
 * content is unknown.
 */
export async function textsBefore(
  records: readonly ToolExecutionRecord[],
): Promise<Map<string, string | null | undefined>> {
  const texts = new Map<string, string | null | undefined>()
  for (const { path, before } of await touchedFiles(records))
    texts.set(path, before ? await backupServiceIfAny()?.textOf(before) : (before ?? toldText(path, records)))
  return texts
}

/** Returns the text that the first call for a file has recorded. */
function toldText(path: string, records: readonly ToolExecutionRecord[]): string | null | undefined {
  const first = records.find(({ changedFiles }) => changedFiles?.includes(path))
  return first?.changedFiles?.length === 1 ? first.beforeContent : undefined
}
