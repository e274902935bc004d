import { stat } from 'node:fs/promises'
import { taskFileCache } from '../memory/taskFileCache'
import type { AgentState } from '../task/state/AgentState'
import type { Task } from '../task/Task'
import type { FileTimes } from '../task/turn/TurnFiles'

/** Keeps what the next turn needs to find out what has changed meanwhile. */
export async function closeTurn(
  { turn, calls }: Task,
  { conversationId, workspacePath, toolExecutions }: AgentState,
): Promise<void> {
  if (!turn) return
  const records = [...toolExecutions, ...calls]
  const known = await taskFileCache.get(conversationId)
  const paths = [
    ...turn.knownFiles,
    ...known.keys(),
    ...records.flatMap(({ changedFiles = [] }) => changedFiles),
  ]
  const folder = records.findLast(({ finalCwd }) => finalCwd !== undefined)?.finalCwd
  const files = await fileTimes([...new Set(paths)])
  turn.end({ files, endedAt: Date.now(), ...(folder !== workspacePath && { folder }) })
}

export async function fileTimes(paths: string[]): Promise<FileTimes> {
  const times = paths.map(async (path) => {
    const mtimeMs = await stat(path).then(
      (file) => file.mtimeMs,
      () => null,
    )
    return [path, mtimeMs] as const
  })
  return Object.fromEntries(await Promise.all(times))
}
