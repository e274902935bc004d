import type { TaskRunMetadata } from '../task/TaskRunOptions'

/** Answered by one model call, only analysed, or worked on. */
type ExecutionMode = 'empty' | 'ask' | 'analysis' | 'pipeline'

export function executionMode(goal: string, metadata: TaskRunMetadata): ExecutionMode {
  if (!goal.trim()) return 'empty'
  if (metadata._debugMode === 'analysis-only') return 'analysis'
  return metadata.mode === 'ask' ? 'ask' : 'pipeline'
}
