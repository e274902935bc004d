import { StoredList } from '../../base/files/storedList'
import { agentMemoryFile } from '../../base/program/appFolders'

interface ListOptions<Item> {
  /** The name of its file in the memory folder. */
  name: string
  /** Validates a stored entry. Returns undefined if it can't be used. */
  read(stored: unknown): Item | undefined
  /** The log message for a failed write. */
  failure: string
  /** The number of entries kept for each user. */
  limit: number
}

/** A short list in the user's home folder that persists between tasks. Read and write errors never fail a task. */
export class MemoryList<Item> {
  private stored?: StoredList<unknown>

  constructor(
    private readonly entries: ListOptions<Item>,
    private readonly file?: string,
  ) {}

  async all(): Promise<Item[]> {
    return this.validItems(await this.list.all())
  }

  /**
   * Applies `edit` to the current list and stores the result. `edit` is synchronous, so that parallel tasks can't
   * overwrite each other's changes.
   */
  async change(edit: (items: Item[]) => Item[]): Promise<void> {
    try {
      await this.list.change((stored) => {
        const items = this.validItems(stored)
        const edited = edit(items)
        return edited === items ? stored : latestOfEachUser(edited, this.entries.limit)
      })
    } catch (error) {
      console.warn(this.entries.failure, error)
    }
  }

  /**
   * Removes the matching entries and returns their number. Throws if the file can't be written, because the user has
   * asked for it.
   */
  async remove(matches: (item: Item) => boolean): Promise<number> {
    let removed = 0
    await this.list.change((stored) => {
      const items = this.validItems(stored)
      const left = items.filter((item) => !matches(item))
      removed = items.length - left.length
      return removed > 0 ? left : stored
    })
    return removed
  }

  async forgetUser(userId: string): Promise<void> {
    await this.remove((item) => ownerOf(item) === userId)
  }

  /** Created on first use, because the home folder isn't known earlier. */
  private get list(): StoredList<unknown> {
    const file = this.file ?? agentMemoryFile(this.entries.name)
    return (this.stored ??= new StoredList<unknown>(file, (value): value is unknown => value !== null))
  }

  private validItems(stored: readonly unknown[]): Item[] {
    return stored.flatMap((entry) => this.entries.read(entry) ?? [])
  }
}

const ownerOf = (item: unknown) => (item as { userId?: string }).userId

/** Keeps the latest `limit` entries of each user. */
function latestOfEachUser<Item>(items: Item[], limit: number): Item[] {
  const counts = new Map<unknown, number>()
  const isLate = (item: Item) => {
    const userId = ownerOf(item)
    const count = (counts.get(userId) ?? 0) + 1
    counts.set(userId, count)
    return count <= limit
  }
  return items.toReversed().filter(isLate).toReversed()
}

/** Returns a unique id. Ids sort by time. */
export function newMemoryId(): string {
  return `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
}
