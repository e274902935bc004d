import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'

/** The calls that succeeded and have changed, made or run something. */
export function actionsOf(records: readonly ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}
