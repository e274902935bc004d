import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { parseRecord } from '../../../../shared/record'
import type { ToolCall } from '../../../models/request/types'
import {
  NO_ACTION_NEEDED_TOOL,
  TASK_COMPLETE_TOOL,
  TASK_INCOMPLETE_TOOL,
} from '../../../tools/registry/toolNames'
import { parseTaskIncompleteArgs } from '../../answers/evalSignal'
import { onlyAsks } from '../../../../shared/goals/onlyAsks'
import { noActionRefused, roundHasFailures } from '../../prompts/closingMessages'
import { buildRepeatPrefix, trackEventHint } from '../../prompts/corrections/eventHints'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { accept, sendBack } from './judgeClosing'
import { objectionTo } from './objections'
import { workOf } from './Work'

interface ClosingCall {
  call: ToolCall
  text: string
  /** A call of the same answer did not succeed. */
  hasFailures: boolean
}

/** Closes the work by one of the closing tools, unless something speaks against it. */
export function closeByCall(
  state: LoopState,
  { call, text, hasFailures }: ClosingCall,
  run: LoopRun,
): LoopState {
  const tool = call.function.name
  const told = (content: string) => answerTo(call, state, content)
  if (hasFailures) return told(roundHasFailures)
  if (tool === TASK_INCOMPLETE_TOOL) return leaveUnfinished(call, state, run)
  const work = workOf(state, run)
  const mayOnlyTell = work.mayEndInWords || onlyAsks(work.goal)
  const isUntouched = work.records.length === 0 && !work.hasWritten && !mayOnlyTell
  if (tool === NO_ACTION_NEEDED_TOOL && isUntouched) return closeUntouched(call, state, run)
  const objection = objectionTo({ text, tool }, work, state.said)
  if (objection) return sendBack(told(objection.order), objection, run)
  const closed = accept(confirmed(call, state, parseRecord(call.function.arguments)), work, run, tool)
  if (closed.end === 'completed' && tool === TASK_COMPLETE_TOOL)
    run.stream.emitOperation('✅ 收到 task_complete：全部步骤完成，进入完成核对')
  return closed
}

function answerTo(
  { id }: ToolCall,
  state: LoopState,
  content: string,
  record?: ToolExecutionRecord,
): LoopState {
  return withMessage(state, { role: 'tool', tool_call_id: id, content }, record)
}

function confirmed(call: ToolCall, state: LoopState, args = {}): LoopState {
  const result = '已确认。'
  const { name } = call.function
  const time = { duration: 0, timestamp: Date.now() }
  return answerTo(call, state, result, { name, args, result, success: true, ...time })
}

function leaveUnfinished(call: ToolCall, state: LoopState, { stream }: LoopRun): LoopState {
  const tasks = parseTaskIncompleteArgs(call.function.arguments)
  const names = tasks.length > 0 ? `：${tasks.map(({ task }) => task).join('；')}` : ''
  stream.emitOperation(`✅ 收到 task_incomplete：仍有缺口（${tasks.length} 项），进入完成核对${names}`)
  return { ...confirmed(call, state, { tasks }), end: 'unfinished' }
}

const mostRefusals = 2

/** Nothing was done, and the model says that nothing has to be. */
function closeUntouched(call: ToolCall, state: LoopState, run: LoopRun): LoopState {
  const pending = run.plan.filter(({ status }) => status !== 'done')
  if (pending.length === 0 || state.noActionRefusals >= mostRefusals) {
    run.stream.emitOperation('✅ 收到 no_action_needed：无待办步骤，进入完成核对')
    return { ...confirmed(call, state), end: 'no-action' }
  }
  run.stream.emitOperation(
    `🛑 拒绝 no_action_needed：动作类任务不能用「无需操作」收尾（第 ${pending.length} 步未完成）`,
  )
  const { counter, hintCounters } = trackEventHint(state.hintCounters, 'no-action-refused', state.round)
  const order = buildRepeatPrefix('no-action-refused', counter) + noActionRefused(pending)
  const refused = answerTo(call, state, order)
  return { ...refused, hintCounters, noActionRefusals: state.noActionRefusals + 1 }
}
