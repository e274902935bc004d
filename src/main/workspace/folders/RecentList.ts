import { basename } from 'node:path'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'
import { StoredList } from '../../base/files/storedList'

const mostEntries = 15

interface StoredEntry extends RecentWorkspace {
  /** Entries of earlier versions have none. They are assigned to the first user who changes the list. */
  userId?: string
}

/** The folders or files that the signed-in user opened last, newest first. One file stores those of all users. */
export class RecentList {
  private readonly entries: StoredList<StoredEntry>

  constructor(
    file: string,
    private readonly signedInUser: () => Promise<string>,
  ) {
    this.entries = new StoredList(file, isRecent)
  }

  async all(): Promise<RecentWorkspace[]> {
    const userId = await this.signedInUser()
    return (await this.entries.all()).filter(ownedBy(userId))
  }

  add(path: string, name = basename(path)): Promise<void> {
    const entry = { path, name, time: Date.now() }
    return this.change((own) => [entry, ...without(path, own)].slice(0, mostEntries))
  }

  remove(path: string): Promise<void> {
    return this.change((own) => without(path, own))
  }

  clear(): Promise<void> {
    return this.change(() => [])
  }

  private async change(edit: (own: StoredEntry[]) => StoredEntry[]): Promise<void> {
    const userId = await this.signedInUser()
    const isOwn = ownedBy(userId)
    await this.entries.change((entries) => [
      ...edit(entries.filter(isOwn)).map((entry) => ({ ...entry, userId })),
      ...entries.filter((entry) => !isOwn(entry)),
    ])
  }
}

const ownedBy =
  (user: string) =>
  ({ userId = user }: StoredEntry): boolean =>
    userId === user

const without = (path: string, entries: StoredEntry[]) => entries.filter((entry) => entry.path !== path)

function isRecent(value: unknown): value is StoredEntry {
  const entry = value as Partial<RecentWorkspace> | null
  return typeof entry?.path === 'string' && typeof entry.name === 'string'
}
