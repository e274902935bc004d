import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'

/** Returns the files that a call has written or deleted, and the documents that it has created. */
export const filesOf = ({ changedFiles = [], documents = [] }: ToolExecutionRecord): string[] => [
  ...changedFiles,
  ...documents,
]

/** Returns the files that calls have changed, and for each whether it was new at the time of its first change. */
export function createdIn(records: readonly ToolExecutionRecord[]): Map<string, boolean> {
  const files = new Map<string, boolean>()
  for (const record of records) {
    const { addedFiles = [], documents = [], beforeContent, changeIds = [] } = record
    const added = new Set([...addedFiles, ...(changeIds.length === 0 ? documents : [])]) // a replaced document has a former version
    for (const path of filesOf(record))
      if (!files.has(path)) files.set(path, beforeContent === null || added.has(path))
  }
  return files
}

/** Returns the successful calls that have changed, created or run something. */
export function actionsOf(records: readonly ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}
