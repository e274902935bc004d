import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import { messageOf } from '../../../shared/result'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage } from '../../models/request/types'
import { buildGoalFilePreview } from '../project/buildGoalFilePreview'
import { exploreProjectContext } from '../project/exploreProjectContext'
import { goalMemory } from '../memory/GoalMemory'
import { memoryService } from '../memory/MemoryService'
import type { NodeContext } from '../task/nodes'
import { ANALYSIS_PROMPT } from '../prompts/analysisPrompt'
import type { AgentState } from '../task/state/AgentState'
import { AnswerStream } from '../task/stream/AnswerStream'
import { type Analysis, readAnalysis, singleRequirement } from './readAnalysis'

const timeoutMs = 120_000
const maxBackgroundLength = 12_000

/** Asks the model to split a goal into requirements. If that fails, returns the whole goal as a single requirement. */
export async function analyzeRequirements(
  state: AgentState,
  context: NodeContext,
  /** The changes that the user wants after an earlier analysis. */
  changeRequest = '',
): Promise<Analysis & { tokenUsage: TokenUsage }> {
  const whole = [state.goal, changeRequest].filter(Boolean).join('\n\n')
  try {
    const { content, tokenUsage = noUsage } = await askForAnalysis(
      await analysisRequest(state, changeRequest),
      context,
    )
    return { ...readAnalysis(content, whole), tokenUsage }
  } catch (error) {
    context.stream.emitOperation(`⚠️ 需求分析失败（${messageOf(error)}），使用单需求兜底`)
    return { understanding: state.goal, requirements: [singleRequirement(whole)], tokenUsage: noUsage }
  }
}

/**
 * Aborts the request after a timeout. Otherwise a service that handles one request at a time would delay the task's
 * next one.
 */
async function askForAnalysis(messages: LLMMessage[], { llmProvider, stream, signal }: NodeContext) {
  const late = AbortSignal.timeout(timeoutMs)
  const answerStream = new AnswerStream(stream, { answer: '', thinking: 'graph-thinking-analyze' })
  try {
    return await llmProvider.chat(messages, {
      ...answerStream.options,
      onStream: undefined, // the answer is JSON, which the user shouldn't see
      temperature: 0.3,
      maxTokens: 8192,
      signal: AbortSignal.any([signal, late]),
    })
  } catch (error) {
    throw late.aborted && !signal.aborted ? new Error(`需求分析超时（${timeoutMs / 1000}s）`) : error
  } finally {
    answerStream.end()
  }
}

async function analysisRequest(state: AgentState, changeRequest: string): Promise<LLMMessage[]> {
  const { goal, workspacePath, allowedPaths, conversationId } = state
  const { userId = '' } = state.request
  const known = await Promise.all([
    exploreProjectContext(workspacePath),
    memoryService.buildMemoryContext({ userId, workspacePath }),
    goalMemory.buildRecoveryContext({ userId, workspacePath, conversationId }),
    buildGoalFilePreview(goal, workspacePath, allowedPaths),
  ])
  const sections = [`用户需求：${goal}`, backgroundOf(state), ...known, changeRequest].filter(Boolean)
  return [
    { role: 'system', content: ANALYSIS_PROMPT },
    { role: 'user', content: sections.join('\n\n') },
  ]
}

/** Returns the earlier conversation and the description of attached images, because a goal may refer to them. */
function backgroundOf({ goal, messages, visionDesignSpec }: AgentState): string {
  const talk = messages.filter(
    ({ role, said, summary }) => role === 'assistant' || said !== undefined || summary,
  )
  const texts = talk.map((message) => (message.said ?? textOf(message)).replace(goal, '').trim())
  const background = texts.filter(Boolean).join('\n\n').slice(-maxBackgroundLength)
  return [background, visionDesignSpec && `参考图的设计说明：\n${visionDesignSpec}`]
    .filter(Boolean)
    .join('\n\n')
}
