import type { AgentStep } from './events'

/** How a tool call went, in the few words that all of the page shares. "rejected": it has not run. */
export type ToolCardStatus = 'running' | 'success' | 'error' | 'rejected' | 'skipped-by-user' | 'interrupted'

const statuses: Record<string, ToolCardStatus> = {
  success: 'success',
  rejected: 'rejected',
  rejected_destructive: 'rejected',
  edit_requires_fresh_read: 'rejected',
  read_loop_breaker: 'rejected',
  skipped: 'rejected',
  skipped_duplicate: 'rejected',
  skipped_explore_duplicate: 'rejected',
  user_modified: 'rejected',
  skipped_by_user: 'skipped-by-user',
  'skipped-by-user': 'skipped-by-user',
}

/** Reads it from the call's result; without one it runs for as long as its task does. */
export function toolCardStatus(result: AgentStep | undefined, isTaskRunning: boolean): ToolCardStatus {
  if (!result) return isTaskRunning ? 'running' : 'interrupted'
  const { status } = result.metadata
  return status ? (statuses[status] ?? 'error') : 'success'
}
