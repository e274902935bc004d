import { isConsent, isGreeting } from '../classify/greeting'
import type { TaskRunMetadata } from '../task/options'

/** How a request is answered: by one model call, by the pipeline, or by whichever its kind asks for. */
type Way = 'empty' | 'ask' | 'graph' | 'classify'

export function wayOf(goal: string, metadata: TaskRunMetadata): Way {
  const text = goal.trim()
  const isAnswerToAgent = isConsent(text) && (metadata.conversationHistory?.length ?? 0) > 0
  if (!text) return 'empty'
  if (metadata._debugMode === 'analysis-only') return 'classify'
  if (metadata.mode === 'ask') return 'ask'
  if (isGreeting(text) && !isAnswerToAgent) return 'ask'
  return !metadata.mode || metadata.mode === 'craft' || metadata.mode === 'plan' ? 'graph' : 'classify'
}
