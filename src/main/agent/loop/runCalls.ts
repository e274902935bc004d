import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { estimateTokens } from '../../../shared/models/estimateTokens'
import { messageOf } from '../../../shared/result'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage, ToolCall } from '../../models/request/types'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { imageProblem } from '../../models/request/imageProblem'
import { messageOfImages } from '../vision/visionContext'
import { executeToolCalls } from '../calls/executeToolCalls'
import { runningTask } from '../task/runningTasks'
import { callNotRun } from '../prompts/closingMessages'
import { closeByCall } from './closing/closeByCall'
import { roomForResults } from './model/makeRoom'
import { saveProgress, type LoopRun, withOpenFolders } from './LoopRun'
import { type LoopState, withMessage } from './LoopState'
import { makesNoProgress } from './repetition/makesNoProgress'
import { withWorkspace } from './orientation/askForWorkspace'
import { repetitionNote } from './repetition/isRepeated'
import { filesOf } from '../outcome/evidence'
import type { ModelAnswer } from './askModel'

const isClosing = (call: ToolCall) => CLOSING_TOOLS.has(call.function.name)

/** Runs the calls of an answer, and ends the turn if one of them is a closing call. */
export async function runCalls(before: LoopState, answer: ModelAnswer, run: LoopRun): Promise<LoopState> {
  const { calls, thinking } = answer
  // Drop the text of a reply to the question how the turn ends: the previous answer stays.
  const text = before.awaitsClosing && calls.every(isClosing) ? '' : answer.text
  const called = withMessage(
    { ...before, continuations: 0, unreadable: 0, awaitsClosing: false },
    { role: 'assistant', content: text, tool_calls: calls, thinking },
  )
  saveProgress(called, run)
  const { state, hasFailures, hints } = await runBatch(called, calls, run)
  const [closing, ...others] = calls.filter(isClosing)
  const answered = others.reduce(withNotRunResult, state)
  const hasLooked = state.records.slice(before.records.length).some(({ isLook }) => isLook)
  const closed = closing
    ? await closeByCall(answered, { call: closing, hasFailures, hasLooked }, run)
    : answered
  if (closed.isClosed) return closed
  // Add further messages only now that all calls have results, because services require these to follow directly.
  const images = imageProblem(run.llmProvider.config) ? undefined : await imagesFor(closed, called)
  return hints.reduce(withUserMessage, images ? withMessage(closed, images) : closed)
}

/** Returns the images that the calls since `called` have created or opened. */
const imagesFor = ({ earlier, messages }: LoopState, called: LoopState) =>
  messageOfImages(messages.slice(called.messages.length), [...earlier, ...messages])

const withUserMessage = (state: LoopState, content: string) => withMessage(state, { role: 'user', content })
const withNotRunResult = (state: LoopState, { id }: ToolCall) =>
  withMessage(state, { role: 'tool', tool_call_id: id, content: callNotRun })

interface RunBatch {
  state: LoopState
  hasFailures: boolean
  /** Hints for the model, which are added after the results of all calls. */
  hints: string[]
}

async function runBatch(before: LoopState, calls: ToolCall[], runBefore: LoopRun): Promise<RunBatch> {
  const toRun = calls.filter((call) => !isClosing(call))
  let state = await withWorkspace(before, toRun, runBefore)
  let left = roomForResults(before, toRun.length, runBefore)
  const run = withOpenFolders(runBefore, state)
  const onAnswer = (message: LLMMessage, given?: ToolExecutionRecord) => {
    const earlier = state.records.slice(state.forgottenCalls)
    const text = runningTask(run.task.taskId)?.record?.fit(textOf(message), left) ?? textOf(message)
    left -= estimateTokens(text)
    const record = given && text !== textOf(message) ? { ...given, result: text } : given
    const note = record && repetitionNote(record, earlier)
    const content = note ? `${text}\n${note}` : text
    const changed = record ? filesOf(record) : []
    state = withMessage(state, { ...message, content, ...(changed.length > 0 && { changed }) }, record)
    if (record && !makesNoProgress(record, earlier)) state = { ...state, idleRounds: 0 }
    saveProgress(state, run)
  }
  try {
    const { hasFailures, hints } = await executeToolCalls({
      ...run,
      toolCalls: toRun,
      memory: state.memory,
      earlierCalls: state.records,
      onResult: onAnswer,
    })
    return { state, hasFailures, hints }
  } catch (error) {
    run.signal.throwIfAborted()
    return { state: withErrorResults(state, toRun, messageOf(error), run), hasFailures: true, hints: [] }
  }
}

/** Adds error results for calls that an internal error has left without one, so that the work can continue. */
function withErrorResults(
  state: LoopState,
  calls: ToolCall[],
  fault: string,
  { stream }: LoopRun,
): LoopState {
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
