import type { AcceptedRequest } from '../task/AcceptedRequest'

/** Answered by one model call, only analysed, or worked on. */
type ExecutionMode = 'empty' | 'ask' | 'analysis' | 'pipeline'

export function executionMode({ goal, mode, context }: AcceptedRequest): ExecutionMode {
  if (!goal.trim()) return 'empty'
  if (context._debugMode === 'analysis-only') return 'analysis'
  return mode === 'ask' ? 'ask' : 'pipeline'
}
