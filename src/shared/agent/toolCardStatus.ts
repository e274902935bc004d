import type { AgentStep } from './events'

/** The status of a tool call as the page shows it. "rejected" means that the call has not run. */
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

/** Derives a call's status from its result. A call without one is running if its task is, else interrupted. */
export function toolCardStatus(result: AgentStep | undefined, isTaskRunning: boolean): ToolCardStatus {
  if (!result) return isTaskRunning ? 'running' : 'interrupted'
  const { status } = result.metadata
  return status ? (statuses[status] ?? 'error') : 'success'
}
