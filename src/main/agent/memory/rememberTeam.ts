import type { GeneratedFile } from '../../../shared/agent/work'
import { goalMemory } from './GoalMemory'
import { projectMemory } from './ProjectMemory'

interface TeamWork {
  userId?: string
  workspacePath?: string
  conversationId?: string
  files: GeneratedFile[]
}

/** Stores the folder of a finished team task and marks its goal as finished. Errors are only logged. */
export async function rememberTeam({
  userId,
  files,
  workspacePath,
  conversationId,
}: TeamWork): Promise<void> {
  const kept = await Promise.allSettled([
    projectMemory.record(userId, [...files.map(({ path }) => path), workspacePath]),
    conversationId && goalMemory.finish(conversationId),
  ])
  for (const each of kept) if (each.status === 'rejected') console.warn('[团队] 记录失败:', each.reason)
}
