import { StoredList } from '../../base/files/storedList'
import { agentMemoryFile } from '../../base/program/appFolders'

interface Entries<Item> {
  /** The name of its file in the memory folder. */
  name: string
  /** An entry as it is used; nothing when it can't be. */
  read(stored: unknown): Item | undefined
  /** Logged when the file can't be written. */
  failure: string
  /** So many entries are kept for each user. */
  limit: number
}

/** A short list that the agent remembers from task to task, in the user's home folder. Nothing here stops a task. */
export class MemoryList<Item> {
  private stored?: StoredList<unknown>

  constructor(
    private readonly entries: Entries<Item>,
    private readonly file?: string,
  ) {}

  async all(): Promise<Item[]> {
    return this.usable(await this.list.all())
  }

  /** `edit` gets the newest list and answers at once, so that tasks can't lose each other's change. */
  async change(edit: (items: Item[]) => Item[]): Promise<void> {
    try {
      await this.list.change((stored) => {
        const items = this.usable(stored)
        const edited = edit(items)
        return edited === items ? stored : latestOfEach(edited, this.entries.limit)
      })
    } catch (error) {
      console.warn(this.entries.failure, error)
    }
  }

  /** For the user, who is told when that fails. Answers how many went. */
  async remove(isMeant: (item: Item) => boolean): Promise<number> {
    let removed = 0
    await this.list.change((stored) => {
      const items = this.usable(stored)
      const left = items.filter((item) => !isMeant(item))
      removed = items.length - left.length
      return removed > 0 ? left : stored
    })
    return removed
  }

  /** The home folder is looked up at the first use. */
  private get list(): StoredList<unknown> {
    const file = this.file ?? agentMemoryFile(this.entries.name)
    return (this.stored ??= new StoredList<unknown>(file, (value): value is unknown => value !== null))
  }

  private usable(stored: readonly unknown[]): Item[] {
    return stored.flatMap((entry) => this.entries.read(entry) ?? [])
  }
}

/** One user's entries never push out another's. */
function latestOfEach<Item>(items: Item[], limit: number): Item[] {
  const counts = new Map<unknown, number>()
  const isLate = (item: Item) => {
    const { userId } = item as { userId?: string }
    const count = (counts.get(userId) ?? 0) + 1
    counts.set(userId, count)
    return count <= limit
  }
  return items.toReversed().filter(isLate).toReversed()
}

/** Ids that sort by time and don't meet. */
export function newMemoryId(): string {
  return `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
}
