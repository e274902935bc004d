/*
 * Builds the two messages of an analysis request: the fixed instructions as the system message,
 * and one user message with what is known about the goal. The goal comes first, then earlier talk
 * and image notes, then project, memory and file context, which is gathered concurrently. Empty
 * sections are dropped, so no stray blank lines remain between the others.
 */
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage } from '../../models/request/types'
import { buildGoalFilePreview } from '../project/buildGoalFilePreview'
import { exploreProjectContext } from '../project/exploreProjectContext'
import { goalMemory } from '../memory/GoalMemory'
import { memoryService } from '../memory/MemoryService'
import { ANALYSIS_PROMPT } from '../prompts/analysisPrompt'
import type { AgentState } from '../task/state/AgentState'

const maxBackgroundLength = 12_000

/** Returns the messages that ask the model to split a goal into requirements. */
export async function analysisRequest(state: AgentState): Promise<LLMMessage[]> {
  const { goal, workspacePath, allowedPaths, conversationId } = state
  const { userId = '' } = state.request
  const known = await Promise.all([
    exploreProjectContext(workspacePath),
    memoryService.buildMemoryContext({ userId, workspacePath }),
    goalMemory.buildRecoveryContext({ userId, workspacePath, conversationId }),
    buildGoalFilePreview(goal, workspacePath, allowedPaths),
  ])
  const sections = [`用户需求：${goal}`, backgroundOf(state), ...known].filter(Boolean)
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
  // `said` wins over the full content, and the first occurrence of the goal is cut out because the
  // request already opens with it.
  const texts = talk.map((message) => (message.said ?? textOf(message)).replace(goal, '').trim())
  // Cutting from the front keeps the latest talk, though the first message kept may start in the
  // middle.
  const background = texts.filter(Boolean).join('\n\n').slice(-maxBackgroundLength)
  return [background, visionDesignSpec && `参考图的设计说明：\n${visionDesignSpec}`]
    .filter(Boolean)
    .join('\n\n')
}
