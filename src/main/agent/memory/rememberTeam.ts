import type { GeneratedFile } from '../../../shared/agent/work'
import { goalMemory } from './GoalMemory'
import { projectMemory } from './ProjectMemory'

interface TeamWork {
  goal: string
  workspacePath?: string
  conversationId?: string
  files: GeneratedFile[]
}

/** Keeps what a team has done. What goes wrong here is no failure of its work. */
export async function rememberTeam({ files, ...work }: TeamWork): Promise<void> {
  const actualPaths = files.map(({ path }) => path)
  const kept = await Promise.allSettled([
    projectMemory.recordProject({ ...work, actualPaths }),
    goalMemory.finishGoal(work, 'done', '任务已完成'),
  ])
  for (const each of kept) if (each.status === 'rejected') console.warn('[团队] 记录失败:', each.reason)
}
