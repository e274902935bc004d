import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { bytesOf } from './bytePaths'
import { copiesIn, FolderSnapshots, freeBytes, logIn, removeUnneeded } from './FolderSnapshots'
import { usualLimits } from './limits'
import type { Change, Snapshot } from './snapshot'
import { SnapshotHistory } from './SnapshotHistory'

const hour = 3_600_000
const longestKept = 14 * 24 * hour

/** The snapshots of all folders, each in a folder of its own. Every call blocks: they run in a worker. */
export class SnapshotFolders {
  private readonly open = new Map<string, FolderSnapshots>()

  /** The store lies right in the folder of the program's own data, which is no part of any snapshot. */
  constructor(
    private readonly store: string,
    private readonly limits = usualLimits,
  ) {
    mkdirSync(store, { recursive: true })
    chmodSync(store, 0o700) // the copies may hold keys
  }

  take(folders: readonly string[], named: readonly string[]): Snapshot {
    const entries = named.map(entryPathOf)
    const taken = outermost(folders.map(realPathOf)).map((folder) => {
      const inside = entries.filter((path) => path !== folder && isNamedInside(folder, path))
      const below = inside.map((path) => bytesOf(relative(folder, path).split(sep).join('/')))
      return { folder, ...this.of(folder).take(below) }
    })
    return {
      folders: taken.map(({ folder, snapshot }) => ({ folder, snapshot })),
      isWhole: taken.every(({ isWhole }) => isWhole),
      problems: taken.flatMap(({ problems }) => problems),
    }
  }

  changesSince({ folders }: Snapshot): Change[] {
    return folders.flatMap(({ folder, snapshot }) => this.of(folder).changesSince(snapshot))
  }

  /** Lets go of the copies of deleted files. */
  release(paths: readonly string[]): void {
    for (const path of paths)
      for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder))
        if (existsSync(this.storeOf(folder)))
          this.of(folder).release(bytesOf(relative(folder, path).split(sep).join('/')))
  }

  /** Drops what is too old, and the oldest of the rest while all copies together take too much room. */
  prune(now = Date.now()): void {
    const stores = readdirSync(this.store, { withFileTypes: true }).filter((entry) => entry.isDirectory())
    const histories = stores.map(({ name }) => {
      const store = join(this.store, name)
      return { store, history: this.open.get(store)?.history ?? new SnapshotHistory(logIn(store)) }
    })
    const copies = histories.flatMap(({ history }) => [...history.copies().values()])
    // Whoever has taken one within the hour may still ask what has changed since.
    const until = Math.min(Math.max(now - longestKept, this.lastWithoutRoom(copies)), now - hour)
    for (const { store, history } of histories) {
      const isShorter = history.forget(until)
      if (history.marks.length === 0) {
        this.open.delete(store)
        rmSync(store, { recursive: true, force: true })
        continue
      }
      removeUnneeded(history, copiesIn(store)) // first: the log may need the room
      if (isShorter) history.rewrite()
    }
  }

  /** The last snapshot that must go for the rest to fit. */
  private lastWithoutRoom(copies: { size: number; neededBy: number }[]): number {
    const newestFirst = copies.toSorted((a, b) => b.neededBy - a.neededBy)
    const used = copies.reduce((sum, { size }) => sum + size, 0)
    let room = Math.min(this.limits.storeBytes, used + freeBytes(this.store) - this.limits.spareBytes)
    return newestFirst.find(({ size }) => (room -= size) < 0)?.neededBy ?? 0
  }

  private storeOf(folder: string): string {
    return join(this.store, createHash('sha256').update(folder).digest('hex').slice(0, 32))
  }

  private of(folder: string): FolderSnapshots {
    const store = this.storeOf(folder)
    const known = this.open.get(store)
    if (known && existsSync(store)) return known
    const ownData = bytesOf(realPathOf(dirname(this.store)))
    const opened = new FolderSnapshots({ folder: bytesOf(folder), store, ownData }, this.limits)
    this.open.set(store, opened)
    return opened
  }
}

/** Without folders that lie in others. */
function outermost(folders: readonly string[]): string[] {
  const all = [...new Set(folders)]
  return all.filter((folder) => !all.some((other) => other !== folder && isNamedInside(other, folder)))
}
