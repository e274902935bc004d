import { cutReason } from '../../../shared/models/cutReason'
import { mergeEffectiveToolCalls } from '../calls/arguments/mergeEffectiveToolCalls'
import { isInterruption } from '../../models/request/ModelError'
import { explainMissingServers } from '../../models/request/limitsInRefusals'
import type {
  ChatOptions,
  ChatResult,
  LLMMessage,
  OfferedTool,
  Thinking,
  ToolCall,
} from '../../models/request/types'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { runningTask } from '../task/runningTasks'
import { AnswerStream, type StreamGroups } from '../task/stream/AnswerStream'
import type { LoopRun } from './LoopRun'
import { withImages } from '../vision/withImages'

interface ModelRound extends LoopRun {
  conversation: LLMMessage[]
  tools: OfferedTool[]
  groups: StreamGroups
  /** Whether this is the reply to the question how the turn ends. Its text is shown only if the work continues. */
  isReply: boolean
  /** Whether an interrupted answer may be continued. */
  mayContinue: boolean
}

export interface ModelAnswer {
  text: string
  calls: ToolCall[]
  /** The thinking, in the form that the service wants back with the answer. */
  thinking?: Thinking
  usage: ChatResult['tokenUsage']
  modelName: string
  /** What has cut the answer off. */
  cutBy?: 'length' | 'connection' | 'service'
  /** Why the service has cut the answer off, as a sentence for the user. */
  cutReason?: string
  /** Whether the answer ends in an incomplete call. */
  hasBrokenCall: boolean
  /** Whether the model has written calls as text, which were not run. */
  hasUnrunCalls?: boolean
}

/** Sends one request to the model and streams the answer to the page. */
export async function askModel(round: ModelRound): Promise<ModelAnswer> {
  const { stream, groups, toolRegistry } = round
  const labelOf = (name: string) => toolRegistry.getTool(name)?.display?.label ?? ` ${name} `
  const shown = new AnswerStream(stream, groups, labelOf)
  try {
    const { isReply } = round
    const result = await callModel(round, { ...shown.options, ...(isReply && { onStream: undefined }) })
    const answer = readAnswer(result, round)
    shown.end(answer.text)
    const { tokenUsage: usage, modelName, finishReason, thinking } = result
    const thoughts = result.content.trim() ? undefined : readThoughts(result, round)
    const calls = [...answer.calls, ...(thoughts?.calls ?? [])]
    const hasUnrunCalls = answer.hasUnrunCalls ?? thoughts?.hasUnrunCalls
    const goesOn = calls.some((call) => !CLOSING_TOOLS.has(call.function.name))
    if (isReply && goesOn && answer.text.trim()) stream.emitStreamEnd(groups.answer, answer.text)
    return {
      ...answer,
      calls,
      hasUnrunCalls,
      thinking,
      usage,
      modelName,
      ...cutOf(finishReason),
    }
  } catch (failure) {
    if (round.mayContinue && isInterruption(failure))
      return {
        text: shown.shown,
        calls: [],
        usage: undefined,
        modelName: '',
        cutBy: 'connection',
        hasBrokenCall: shown.hasCall,
      }
    runningTask(round.task.taskId)?.turn?.saveIncompleteAnswer(round.conversation, shown.shown)
    throw failure
  } finally {
    shown.end()
  }
}

function cutOf(finishReason: string): Pick<ModelAnswer, 'cutBy' | 'cutReason'> {
  if (finishReason === 'length') return { cutBy: 'length' }
  const reason = cutReason(finishReason)
  return reason ? { cutBy: 'service', cutReason: reason } : {}
}

const readAnswer = (result: ChatResult, { conversation, tools }: ModelRound) =>
  mergeEffectiveToolCalls(
    result,
    conversation,
    tools.map(({ name }) => name),
  )

/**
 * Reads the calls in the model's reasoning. Some models write a call only there and believe that it was made. Used only
 * if the answer itself is empty.
 */
function readThoughts(result: ChatResult, round: ModelRound) {
  if (result.toolCalls.length > 0) return undefined
  const found = readAnswer({ ...result, content: result.reasoningContent ?? '' }, round)
  if (found.calls.length > 0)
    round.stream.emitOperation(
      `⚠️ 检测到 ${found.calls.length} 个工具调用出现在「深度思考」而非正文，已自动提取执行——请让模型改用原生 tool_calls 发起工具调用，不要写进思考。`,
    )
  return found
}

async function callModel(round: ModelRound, options: ChatOptions): Promise<ChatResult> {
  const { llmProvider, conversation, tools, task, signal, stream } = round
  const request = await withImages(conversation, llmProvider.config)
  return llmProvider.chat(request, {
    ...options,
    temperature: task.config.temperature,
    onMissingServers: (servers) => stream.emitOperation(`⚠️ ${explainMissingServers(servers)}`),
    tools,
    tool_choice: 'auto',
    signal,
  })
}
