import { isDeepStrictEqual } from 'node:util'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { textOf } from '../../models/request/messageContent'
import type { ToolCall } from '../../models/request/types'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { executeToolCalls } from '../calls/executeToolCalls'
import type { ModelAnswer } from './askModel'
import { closeByCall } from './closing/closeByCall'
import { keep, type LoopRun } from './LoopRun'
import { type LoopState, withMessage } from './LoopState'
import { explainToolPurposes } from './review/explainToolPurposes'

const maxIdleRounds = 6
const longestRepeatMs = 2000
const repeatedNote = '（这个调用和之前的一次完全相同，结果也没有变化：不要再重复它。）'

/** Runs the calls of an answer, and closes the work when one of them says so. */
export async function runCalls(
  before: LoopState,
  { text, calls }: ModelAnswer,
  run: LoopRun,
): Promise<LoopState> {
  const isClosing = (call: ToolCall) => CLOSING_TOOLS.has(call.function.name)
  let state = withMessage(
    { ...before, continuations: 0, idleRounds: before.idleRounds + 1 },
    { role: 'assistant', content: text, tool_calls: calls },
  )
  keep(state, run)
  void explainToolPurposes({ ...run, calls, text, goal: run.task.goal })
  let failures = 0
  const { tellingOfChanges } = await executeToolCalls({
    ...run,
    state: run.task,
    toolCalls: calls.filter((call) => !isClosing(call)),
    loopState: state.tools,
    iteration: state.round,
    earlierCalls: state.records,
    onAnswer(message, record) {
      const isRepeat = record !== undefined && isRepeated(record, state.records)
      const content = isRepeat ? `${textOf(message)}\n${repeatedNote}` : message.content
      state = withMessage(state, { ...message, content }, record)
      if (!record?.success) failures++
      else if (!isRepeat) state = { ...state, idleRounds: 0 }
      keep(state, run)
    },
  })
  run.tellings.push(tellingOfChanges)
  const closing = calls.find(isClosing)
  if (closing) state = keep(closeByCall(state, { call: closing, text, failures }, run), run)
  if (state.end || state.idleRounds < maxIdleRounds) return state
  run.stream.emitOperation(`🏁 连续 ${state.idleRounds} 轮没有新的进展，已停止`)
  return { ...state, end: 'stalled' }
}

/** The same call with the same result. One that takes its time may wait for something. */
function isRepeated(
  { name, args, result, duration }: ToolExecutionRecord,
  earlier: ToolExecutionRecord[],
): boolean {
  if (duration > longestRepeatMs) return false
  const alike = earlier.filter((record) => record.name === name && record.result === result)
  return alike.some((record) => isDeepStrictEqual(record.args, args))
}
