import type { ToolExecutionRecord } from '../../../../shared/agent/work'

export interface ClosingCall {
  name: string
  args: Record<string, unknown>
}

/** The record by which a turn's ending is judged later. */
export const closingRecord = (call: ClosingCall): ToolExecutionRecord => ({
  ...call,
  result: '已确认。',
  success: true,
  duration: 0,
  timestamp: Date.now(),
})
