import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'

/** Returns the files that a call has written or deleted, and the documents that it has created. */
export const filesOf = ({ changedFiles = [], documents = [] }: ToolExecutionRecord): string[] => [
  ...changedFiles,
  ...documents,
]

/** Returns the successful calls that have changed, created or run something. */
export function actionsOf(records: readonly ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}
