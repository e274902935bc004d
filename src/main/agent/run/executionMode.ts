import type { AcceptedRequest } from '../task/AcceptedRequest'

/**
 * How a request is handled: 'empty' and 'ask' with a single model request, 'analysis' only up to the plan, and
 * 'pipeline' with all nodes.
 */
type ExecutionMode = 'empty' | 'ask' | 'analysis' | 'pipeline'

export function executionMode({ goal, mode, context }: AcceptedRequest): ExecutionMode {
  if (!goal.trim()) return 'empty'
  if (context._debugMode === 'analysis-only') return 'analysis'
  return mode === 'ask' ? 'ask' : 'pipeline'
}
