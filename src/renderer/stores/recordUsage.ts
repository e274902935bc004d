import type { TokenUsage } from '../../shared/agent/usage'
import { getCurrentUser } from '../services/session/authSession'
import { useUsageStore } from './useUsageStore'
import type { AgentTask } from './tasks/agentTask'

/** Records the tokens that an answer has used. Errors are ignored, so that the user isn't interrupted. */
export function recordUsage({ conversationId = '', modelId = '', tokenUsage }: Used): void {
  const userId = getCurrentUser()?.id
  if (!tokenUsage || !userId) return
  const { prompt: promptTokens, completion: completionTokens, cacheRead: cacheReadTokens = 0 } = tokenUsage
  const usage = { modelId, promptTokens, completionTokens, cacheReadTokens, userId, conversationId }
  hostApi.billing.recordUsage(usage).catch(() => {})
  countUsage(tokenUsage)
}

/** Counts tokens that the main process has recorded while no page was open. */
export function countUsage({ prompt, completion }: TokenUsage): void {
  useUsageStore.getState().recordRequest(prompt + completion)
}

type Used = Pick<AgentTask, 'conversationId' | 'modelId' | 'tokenUsage'>
