import { basename } from 'node:path'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'
import { StoredList } from '../../base/files/storedList'

const mostEntries = 15

/** The folders or files that the user opened last, newest first, stored in one file. */
export class RecentList {
  private readonly entries: StoredList<RecentWorkspace>

  constructor(file: string) {
    this.entries = new StoredList(file, isRecent)
  }

  async all(): Promise<RecentWorkspace[]> {
    return [...(await this.entries.all())]
  }

  add(path: string, name = basename(path)): Promise<void> {
    const entry = { path, name, time: Date.now() }
    return this.entries.change((entries) => [entry, ...without(path, entries)].slice(0, mostEntries))
  }

  remove(path: string): Promise<void> {
    return this.entries.change((entries) => without(path, entries))
  }
}

function without(path: string, entries: readonly RecentWorkspace[]): RecentWorkspace[] {
  return entries.filter((entry) => entry.path !== path)
}

function isRecent(value: unknown): value is RecentWorkspace {
  const entry = value as Partial<RecentWorkspace> | null
  return typeof entry?.path === 'string' && typeof entry.name === 'string'
}
