import { stat } from 'node:fs/promises'
import { isAbsolute, relative, resolve } from 'node:path'

/** What the agent knows of a file that it has read or written. */
export interface FileReadSnapshot {
  /** Its text, or what was read in a document; empty when it isn't known as a whole. */
  content: string
  mtimeMs: number
}

export type Snapshots = Map<string, FileReadSnapshot>

const MAX_CONVERSATIONS = 10
const MAX_SNAPSHOTS = 200

/** The read snapshots of each conversation, so that a later task of it need not read again. */
class TaskFileCache {
  /** Ordered by use, the latest last. */
  private readonly conversations = new Map<string, Snapshots>()

  /** The conversation's own map, without the files that have changed or gone since. */
  async get(id: string): Promise<Snapshots> {
    if (!id) return new Map()
    const snapshots = this.use(id)
    await Promise.all(
      [...snapshots].map(async ([path, snapshot]) => {
        const mtimeMs = await getFileMtimeMs(path)
        if (mtimeMs !== snapshot.mtimeMs && snapshots.get(path) === snapshot) snapshots.delete(path)
      }),
    )
    return snapshots
  }

  /** Also the files that have changed or gone since. */
  all(id: string): ReadonlyMap<string, FileReadSnapshot> {
    return this.conversations.get(id) ?? new Map<string, FileReadSnapshot>()
  }

  set(id: string, path: string, snapshot: FileReadSnapshot): void {
    if (!id) return
    const snapshots = this.use(id)
    snapshots.set(path, snapshot)
    dropOldest(snapshots, MAX_SNAPSHOTS)
  }

  /** Forgets a file under its full path and under the one relative to the workspace. */
  invalidate(id: string, path: string, workspace?: string): void {
    const snapshots = this.conversations.get(id)
    if (!snapshots) return
    const full = isAbsolute(path) ? path : resolve(workspace || process.cwd(), path)
    snapshots.delete(full)
    if (workspace) snapshots.delete(relative(workspace, full))
  }

  private use(id: string): Snapshots {
    const snapshots = this.conversations.get(id) ?? new Map<string, FileReadSnapshot>()
    this.conversations.delete(id)
    this.conversations.set(id, snapshots)
    dropOldest(this.conversations, MAX_CONVERSATIONS)
    return snapshots
  }
}

export const taskFileCache = new TaskFileCache()

function dropOldest(map: Map<string, unknown>, limit: number): void {
  for (const key of map.keys()) {
    if (map.size <= limit) return
    map.delete(key)
  }
}

/** Null when the file cannot be examined. */
export async function getFileMtimeMs(path: string): Promise<number | null> {
  try {
    return (await stat(path)).mtimeMs
  } catch {
    return null
  }
}
