import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { messageOf } from '../../../shared/result'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage, ToolCall } from '../../models/request/types'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { imageProblem } from '../../models/request/imageProblem'
import { messageOfImages } from '../vision/visionContext'
import { executeToolCalls } from '../calls/executeToolCalls'
import { callNotRun } from '../prompts/closingMessages'
import { closeByCall } from './closing/closeByCall'
import { keep, type LoopRun, withOpenFolders } from './LoopRun'
import { type LoopState, withMessage } from './LoopState'
import { bringsNothing } from './repetition/bringsNothing'
import { withWorkspace } from './orientation/askForWorkspace'
import { repetitionNote } from './repetition/isRepeated'
import type { ModelAnswer } from './askModel'

const isClosing = (call: ToolCall) => CLOSING_TOOLS.has(call.function.name)

/** Runs the calls of an answer, and ends the turn when one of them says so. */
export async function runCalls(before: LoopState, answer: ModelAnswer, run: LoopRun): Promise<LoopState> {
  const { calls } = answer
  // What was said before the question how the turn ends stays the answer.
  const text = before.awaitsClosing && calls.every(isClosing) ? '' : answer.text
  const called = withMessage(
    { ...before, continuations: 0, unreadable: 0, awaitsClosing: false },
    { role: 'assistant', content: text, tool_calls: calls },
  )
  keep(called, run)
  const { state, hasFailures, hints } = await runBatch(called, calls, run)
  const [closing, ...others] = calls.filter(isClosing)
  const answered = others.reduce(withoutRun, state)
  const closed = closing ? closeByCall(answered, { call: closing, hasFailures }, run) : answered
  if (closed.isClosed) return closed
  // All calls have their answers now: before, no service takes another message.
  const images = imageProblem(run.llmProvider.config) ? undefined : await imagesFor(closed, called)
  return hints.reduce(withOrder, images ? withMessage(closed, images) : closed)
}

/** Those that the calls since `called` have made or opened. */
const imagesFor = ({ earlier, messages }: LoopState, called: LoopState) =>
  messageOfImages(messages.slice(called.messages.length), [...earlier, ...messages])

const withOrder = (state: LoopState, content: string) => withMessage(state, { role: 'user', content })
const withoutRun = (state: LoopState, { id }: ToolCall) =>
  withMessage(state, { role: 'tool', tool_call_id: id, content: callNotRun })

interface RunBatch {
  state: LoopState
  hasFailures: boolean
  /** What the model is told once all calls have their answers. */
  hints: string[]
}

async function runBatch(before: LoopState, calls: ToolCall[], runBefore: LoopRun): Promise<RunBatch> {
  const toRun = calls.filter((call) => !isClosing(call))
  let state = await withWorkspace(before, toRun, runBefore)
  const run = withOpenFolders(runBefore, state)
  const onAnswer = (message: LLMMessage, record?: ToolExecutionRecord) => {
    const earlier = state.records
    const note = record && repetitionNote(record, earlier)
    const content = note ? `${textOf(message)}\n${note}` : message.content
    const changed = record?.changedFiles && { changed: record.changedFiles }
    state = withMessage(state, { ...message, content, ...changed }, record)
    if (record && !bringsNothing(record, earlier)) state = { ...state, idleRounds: 0 }
    keep(state, run)
  }
  try {
    const { hasFailures, hints } = await executeToolCalls({
      ...run,
      toolCalls: toRun,
      memory: state.memory,
      earlierCalls: state.records,
      onAnswer,
    })
    return { state, hasFailures, hints }
  } catch (error) {
    run.signal.throwIfAborted()
    return { state: withoutAnswer(state, toRun, messageOf(error), run), hasFailures: true, hints: [] }
  }
}

/** The calls that a fault of our own has left open; the work goes on. */
function withoutAnswer(state: LoopState, calls: ToolCall[], fault: string, { stream }: LoopRun): LoopState {
  console.error('[execute] 工具批次执行异常:', fault)
  stream.emitOperation(`⚠️ 工具执行异常（已恢复，任务继续）：${fault}`)
  const result = `⚠️ 工具执行框架内部异常：${fault}。请调整参数重试、拆小请求，或换用其他方案。`
  const last = state.messages.findLastIndex(({ role }) => role === 'assistant')
  const answered = new Set(state.messages.slice(last).map(({ tool_call_id: id }) => id))
  const open = calls.filter(({ id }) => !answered.has(id))
  for (const { id, function: call } of open)
    stream.emitToolCall({ id, name: call.name, args: {}, result, status: 'error' })
  const answers = open.map(({ id }): LLMMessage => ({ role: 'tool', tool_call_id: id, content: result }))
  return { ...state, messages: [...state.messages, ...answers] }
}
