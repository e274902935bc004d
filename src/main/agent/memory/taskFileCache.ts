import { stat } from 'node:fs/promises'

/** The state of a file when the agent last read or wrote it. */
export interface FileReadSnapshot {
  /** The text of the file, or the text extracted from a document; empty if only a part was read. */
  content: string
  mtimeMs: number
  /** Whether others had changed the file before the agent edited a part of it. A read shows the model their changes. */
  hasUnseenChanges?: boolean
}

export type Snapshots = Map<string, FileReadSnapshot>

const MAX_CONVERSATIONS = 10
const MAX_SNAPSHOTS = 200
/** The total length of the texts of all conversations. */
const MAX_LETTERS = 10_000_000

/** Caches the file snapshots of each conversation, so that its later tasks needn't read the files again. */
class TaskFileCache {
  /** Ordered by last use, the latest last. */
  private readonly conversations = new Map<string, Snapshots>()

  /**
   * Returns the conversation's snapshots, after removing those of changed and deleted files. The map is live: later
   * `set` calls change it.
   */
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

  /** Returns all snapshots, including those of files that have changed or were deleted since. */
  all(id: string): ReadonlyMap<string, FileReadSnapshot> {
    return this.conversations.get(id) ?? new Map<string, FileReadSnapshot>()
  }

  set(id: string, path: string, snapshot: FileReadSnapshot): void {
    if (!id) return
    const snapshots = this.use(id)
    snapshots.set(path, snapshot)
    dropOldest(snapshots, MAX_SNAPSHOTS)
    this.dropOldestTexts()
  }

  /** Drops texts beyond the limit. The times of the files are kept, which show whether others change them. */
  private dropOldestTexts(): void {
    let letters = 0
    for (const snapshots of [...this.conversations.values()].toReversed())
      for (const [path, snapshot] of [...snapshots].toReversed()) {
        letters += snapshot.content.length
        if (letters > MAX_LETTERS && snapshot.content) snapshots.set(path, { ...snapshot, content: '' })
      }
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

/** Returns null if the file doesn't exist or can't be accessed. */
export async function getFileMtimeMs(path: string): Promise<number | null> {
  try {
    return (await stat(path)).mtimeMs
  } catch {
    return null
  }
}
