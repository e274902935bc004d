import { isConsent, isGreeting } from '../../../shared/goals/greeting'
import type { TaskRunMetadata } from '../task/TaskRunOptions'

/** Answered by one model call, only analysed, or worked on. */
type ExecutionMode = 'empty' | 'ask' | 'analysis' | 'pipeline'

export function executionMode(goal: string, metadata: TaskRunMetadata): ExecutionMode {
  const text = goal.trim()
  const isAnswerToAgent = isConsent(text) && (metadata.conversationHistory?.length ?? 0) > 0
  if (!text) return 'empty'
  if (metadata._debugMode === 'analysis-only') return 'analysis'
  return metadata.mode === 'ask' || (isGreeting(text) && !isAnswerToAgent) ? 'ask' : 'pipeline'
}
