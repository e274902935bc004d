import type { GeneratedFile } from '../../../shared/agent/work'
import { goalMemory } from './GoalMemory'
import { projectMemory } from './ProjectMemory'

interface TeamWork {
  goal: string
  workspacePath?: string
  conversationId?: string
  /** The conclusions of its roles. */
  result: string
  files: GeneratedFile[]
}

/** By conversation: what its latest team has come to, for the next one to build on. */
const lastTeamTaskSummaries = new Map<string, string>()

export function getLastTeamTaskSummary(conversationId = ''): string | undefined {
  return lastTeamTaskSummaries.get(conversationId)?.trim() || undefined
}

/** Keeps what a team has done. What goes wrong here is no failure of its work. */
export async function rememberTeam({ result, files, ...work }: TeamWork): Promise<void> {
  if (work.conversationId) lastTeamTaskSummaries.set(work.conversationId, result)
  const actualPaths = files.map(({ path }) => path)
  const kept = await Promise.allSettled([
    projectMemory.recordProject({ ...work, actualPaths }),
    goalMemory.finishGoal(work, 'done', '任务已完成'),
  ])
  for (const each of kept) if (each.status === 'rejected') console.warn('[团队] 记录失败:', each.reason)
}

export function forgetTeam(conversationId: string): void {
  lastTeamTaskSummaries.delete(conversationId)
}
