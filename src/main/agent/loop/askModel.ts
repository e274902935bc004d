import { mergeEffectiveToolCalls } from '../calls/arguments/mergeEffectiveToolCalls'
import { endsInBrokenCall, stripResolvedToolCallBlocks } from '../answers/toolCalls'
import { nearestToolName } from '../../models/request/ToolNames'
import type { ChatResult, LLMMessage, OfferedTool, ToolCall } from '../../models/request/types'
import { callModelWithRetry } from './model/callModelWithRetry'
import { AnswerStream, type StreamGroups } from '../task/stream/AnswerStream'
import type { LoopRun } from './LoopRun'
import { withImages } from '../vision/withImages'

interface ModelRound extends LoopRun {
  conversation: LLMMessage[]
  tools: OfferedTool[]
  groups: StreamGroups
}

export interface ModelAnswer {
  text: string
  calls: ToolCall[]
  usage: ChatResult['tokenUsage']
  modelName: string
  /** The model's limit ended the answer, not the model. */
  isCutOff: boolean
  /** It ends in a call that can't be read. */
  hasBrokenCall: boolean
}

/** One model call, streamed to the page. */
export async function askModel(round: ModelRound): Promise<ModelAnswer> {
  const result = await callModel(round)
  const isCutOff = result.finishReason === 'length'
  const { content: text, toolCalls, tokenUsage: usage, modelName } = result
  const names = round.tools.map((tool) => tool.name)
  const written = mergeEffectiveToolCalls(text, toolCalls, names)
  const calls = written.length > 0 || text.trim() ? written : callsInThoughts(result, round)
  return {
    text: calls.length > toolCalls.length ? stripResolvedToolCallBlocks(text) : text,
    calls,
    usage,
    modelName,
    isCutOff,
    hasBrokenCall: calls.length === 0 && endsInBrokenCall(text),
  }
}

/** Some models think of a call and believe that they have made it. Beside an answer their thoughts are only thoughts. */
function callsInThoughts({ reasoningContent = '' }: ChatResult, { tools, stream }: ModelRound): ToolCall[] {
  const names = tools.map((tool) => tool.name)
  const found = mergeEffectiveToolCalls(reasoningContent, [], names)
  const calls = found.filter((call) => names.includes(call.function.name))
  if (calls.length > 0)
    stream.emitOperation(
      `⚠️ 检测到 ${calls.length} 个工具调用出现在「深度思考」而非正文，已自动提取执行——请让模型改用原生 tool_calls 发起工具调用，不要写进思考。`,
    )
  return calls
}

async function callModel(call: ModelRound): Promise<ChatResult> {
  const { llmProvider, conversation, tools, toolRegistry, task, stream, signal, groups } = call
  const request = await withImages(conversation, task, llmProvider.config, call.shownImages)
  const names = tools.map((tool) => tool.name)
  const answer = new AnswerStream(stream, groups, {
    labelOf: (name) => toolRegistry.getTool(name)?.display?.label ?? ` ${name} `,
    has: (name) => names.includes(nearestToolName(name, names)),
  })
  try {
    return await callModelWithRetry(llmProvider, request, {
      ...answer.options,
      temperature: task.config.temperature,
      maxTokens: task.config.maxTokens,
      tools,
      tool_choice: 'auto',
      signal,
    })
  } finally {
    answer.end()
  }
}
