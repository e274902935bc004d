import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS, TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from '../../tools/registry/toolNames'
import { type OpenTask, readOpenTasks } from '../answers/writtenClosing'
import { actionsOf } from './evidence'

/** What a model declares about its work with a closing tool. */
export type Declaration =
  | { kind: 'complete' }
  /** Only an answer was needed. */
  | { kind: 'answered' }
  /** `need` is what the user must provide or decide before the work can continue. */
  | { kind: 'incomplete'; tasks: OpenTask[]; need?: string }

/** Returns the model's latest declaration, or undefined if it has made further changes since. */
export function declarationOf(records: readonly ToolExecutionRecord[]): Declaration | undefined {
  const at = records.findLastIndex(({ name }) => CLOSING_TOOLS.has(name))
  const record = records[at]
  if (!record || actionsOf(records.slice(at + 1)).length > 0) return undefined
  if (record.name === TASK_COMPLETE_TOOL) return { kind: 'complete' }
  if (record.name === TASK_INCOMPLETE_TOOL) return readIncomplete(record.args)
  // An answer doesn't close earlier work, or an earlier question to the user.
  const before = declarationOf(records.slice(0, at))
  return before?.kind === 'incomplete' ? before : { kind: 'answered' }
}

/** Creates the record of a closing call, from which the turn's ending is determined. */
export const closingRecord = (call: Pick<ToolExecutionRecord, 'name' | 'args'>): ToolExecutionRecord => ({
  ...call,
  result: '已确认。',
  success: true,
  duration: 0,
  timestamp: Date.now(),
})

function readIncomplete(args: Record<string, unknown>): Declaration {
  const need = typeof args.need === 'string' ? args.need.trim() : ''
  return { kind: 'incomplete', tasks: readOpenTasks(args), ...(need && { need }) }
}
