import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { ToolCall } from '../../../models/request/types'
import { TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from '../../../tools/registry/toolNames'
import { formatIncompleteTasks, parseTaskIncompleteArgs } from '../../answers/evalSignal'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { hasOnlyFailed, insist, objectionToWork } from './judgeClosing'

interface ClosingCall {
  call: ToolCall
  text: string
  /** Calls of the same answer that did not succeed. */
  failures: number
}

/** Closes the work by one of the closing tools, unless something speaks against it. */
export function closeByCall(
  state: LoopState,
  { call, text, failures }: ClosingCall,
  run: LoopRun,
): LoopState {
  const { name, arguments: args } = call.function
  const answered = (content: string, record?: ToolExecutionRecord) =>
    withMessage(state, { role: 'tool', tool_call_id: call.id, content }, record)
  if (failures > 0) return answered('本轮还有操作没有成功，请先处理它们，再收尾。')
  const objection = name === TASK_COMPLETE_TOOL && objectionToWork(state, text.trim() || 'done', run)
  if (objection) return insist(answered(objection.order), objection, run)
  const result = '已确认。'
  const closed = answered(result, {
    name,
    args: {},
    result,
    success: true,
    duration: 0,
    timestamp: Date.now(),
  })
  if (name === TASK_COMPLETE_TOOL && hasOnlyFailed(state, run)) return { ...closed, end: 'unfinished' }
  if (name !== TASK_INCOMPLETE_TOOL) return { ...closed, end: 'completed' }
  run.stream.emitOperation(`📌 尚未完成：\n${formatIncompleteTasks(parseTaskIncompleteArgs(args))}`)
  return { ...closed, end: 'unfinished' }
}
