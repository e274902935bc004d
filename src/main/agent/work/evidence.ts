import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'

/** Returns the successful calls that have changed, created or run something. */
export function actionsOf(records: readonly ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}
