import { isConsent, isGreeting } from '../../../shared/goals/greeting'
import type { TaskRunMetadata } from '../task/TaskRunOptions'

/** By one model call, by the pipeline, or by whichever the classifier finds right. */
type ExecutionMode = 'empty' | 'ask' | 'pipeline' | 'classify'

export function executionMode(goal: string, metadata: TaskRunMetadata): ExecutionMode {
  const text = goal.trim()
  const isAnswerToAgent = isConsent(text) && (metadata.conversationHistory?.length ?? 0) > 0
  if (!text) return 'empty'
  if (metadata._debugMode === 'analysis-only') return 'classify'
  if (metadata.mode === 'ask') return 'ask'
  if (isGreeting(text) && !isAnswerToAgent) return 'ask'
  return !metadata.mode || metadata.mode === 'craft' || metadata.mode === 'plan' ? 'pipeline' : 'classify'
}
