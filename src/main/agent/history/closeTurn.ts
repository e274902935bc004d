/*
 * Collects the paths known to the turn, those in the conversation's file cache and those in tool
 * records, and saves their modification times together with the open folders and the last working
 * directory. Without a turn nothing is saved.
 */
import { isChangedByOthers } from '../memory/isChangedByOthers'
import { getFileMtimeMs, taskFileCache } from '../memory/taskFileCache'
import type { AgentState } from '../task/state/AgentState'
import type { Task } from '../task/Task'
import type { FileTimes } from '../task/turn/TurnFiles'
import { filesOf } from '../outcome/evidence'

/**
 * Stores the state of the files at the end of the turn, so that the next turn can tell the model what has changed
 * since.
 */
export async function closeTurn(
  { turn, calls }: Task,
  { conversationId, workspacePath, allowedPaths, toolExecutions }: AgentState,
): Promise<void> {
  if (!turn) return
  const endedAt = Date.now()
  const records = [...toolExecutions, ...calls]
  const seen = taskFileCache.all(conversationId)
  const paths = [...turn.knownFiles, ...seen.keys(), ...records.flatMap(filesOf)]
  const folder = records.findLast(({ finalCwd }) => finalCwd !== undefined)?.finalCwd
  const files = await fileTimes([...new Set(paths)])
  // For a file that others changed, the time of the version last seen is stored, not the current
  // one. The next turn then finds a difference; the current time would hide the change.
  for (const [path, snapshot] of seen)
    if (await isChangedByOthers(path, snapshot, records)) files[path] = snapshot.mtimeMs
  const openFolders = [workspacePath, ...allowedPaths].filter(Boolean)
  turn.end({ files, openFolders, endedAt, ...(folder !== workspacePath && { folder }) })
}

export async function fileTimes(paths: string[]): Promise<FileTimes> {
  // The files are read concurrently, and each path travels with its time, so the order of
  // completion doesn't matter.
  const times = paths.map(async (path) => [path, await getFileMtimeMs(path)] as const)
  return Object.fromEntries(await Promise.all(times))
}
