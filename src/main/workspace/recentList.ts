import { basename } from 'node:path'
import type { RecentWorkspace } from '../../shared/hostApi/workspace'
import { readJson, writeJson } from '../system/jsonFile'
import { Turns } from '../system/turns'

const mostEntries = 15

/** What the user opened last, newest first, kept in one file. */
export class RecentList {
  private readonly changes = new Turns()

  constructor(private readonly file: string) {}

  async all(): Promise<RecentWorkspace[]> {
    return (await readJson(this.file, isRecentList)) ?? []
  }

  add(path: string, name = basename(path)): Promise<void> {
    return this.change((others) => [{ path, name, time: Date.now() }, ...others].slice(0, mostEntries), path)
  }

  remove(path: string): Promise<void> {
    return this.change((others) => others, path)
  }

  private change(apply: (others: RecentWorkspace[]) => RecentWorkspace[], path: string): Promise<void> {
    return this.changes.take(this.file, async () => {
      const others = (await this.all()).filter((entry) => entry.path !== path)
      await writeJson(this.file, apply(others))
    })
  }
}

function isRecentList(value: unknown): value is RecentWorkspace[] {
  return (
    Array.isArray(value) &&
    value.every((entry) => typeof entry?.path === 'string' && typeof entry.name === 'string')
  )
}
