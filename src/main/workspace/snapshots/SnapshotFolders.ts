import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { bytesOf, pathOf } from './bytePaths'
import { copiesIn, CopyStore } from './CopyStore'
import { findMoves, type Content } from './findMoves'
import { FolderSnapshots } from './FolderSnapshots'
import { longestKept, usualLimits } from './limits'
import type { Change, Kept, Snapshot } from './snapshot'
import { SnapshotHistory } from './SnapshotHistory'

/** What must not be dropped yet. */
export interface Needs {
  /** The copies that an undo needs. */
  needed: readonly string[]
  /** Commands that began then may still run. */
  since: number
}

/** The snapshots of all folders, with one store of copies. Every call blocks: they run in a worker. */
export class SnapshotFolders {
  private readonly open = new Map<string, FolderSnapshots>()
  private copies: CopyStore

  /** The store lies right in the folder of the program's own data, which is no part of any snapshot. */
  constructor(
    private readonly store: string,
    private readonly limits = usualLimits,
  ) {
    this.copies = this.openStore()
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
    const found = folders.map(({ folder, snapshot }) => this.of(folder).changesSince(snapshot))
    const files = findMoves(found.flatMap(({ files }) => files)).map(
      ({ path, kind, source, before, after, isSide }): Change => ({
        ...{ path: pathOf(path), kind, before: this.kept(before), after: this.kept(after) },
        ...(isSide && { isSide }),
        ...(source && {
          from: {
            path: pathOf(source.path),
            mode: source.before.mode,
            modified: source.before.modified,
          },
        }),
      }),
    )
    return [...files, ...found.flatMap(({ folders }) => folders)]
  }

  /** Makes room at once. A file that has the same content still is copied anew by the next snapshot. */
  release(copies: readonly string[]): void {
    for (const copy of copies) this.copies.remove(copy)
  }

  /**
   * Drops what is older than 14 days and then, while the rest takes too much room, the largest files. Copies that only
   * snapshots hold go before those that an undo needs, since the next snapshot makes them anew.
   */
  prune({ needed, since }: Needs, now = Date.now()): void {
    // Where earlier versions of the program kept copies of their own.
    rmSync(join(dirname(this.store), 'snapshots'), { recursive: true, force: true })
    const isNeeded = new Set(needed)
    const isSeen = new Set<string>()
    const isInUse = new Set<string>()
    for (const history of this.forgetOld(since, now)) {
      for (const copy of history.copies()) isSeen.add(copy)
      for (const copy of history.copies(since)) isInUse.add(copy)
    }
    const copies = this.copies.list().filter(({ name, changed }) => {
      if (isNeeded.has(name) || isSeen.has(name)) return true
      if (changed <= since) this.copies.remove(name)
      else isInUse.add(name) // its change is about to be noted
      return changed > since
    })
    const files = [...copies, ...this.replacedFiles(now - longestKept)].toSorted((a, b) => b.size - a.size)
    const used = files.reduce((sum, { size }) => sum + size, 0)
    const room = Math.min(this.limits.storeBytes, used + this.copies.freeBytes() - this.limits.spareBytes)
    const isSpare = ({ name }: { name: string }) => isSeen.has(name) && !isNeeded.has(name)
    let left = used
    for (const { name, size } of [...files.filter(isSpare), ...files.filter((file) => !isSpare(file))]) {
      if (left <= room) break
      if (isInUse.has(name)) continue
      this.copies.remove(name)
      left -= size
    }
  }

  /** What undoing has replaced, by its path from the copies. Older things go. */
  private replacedFiles(since: number): { name: string; size: number }[] {
    const folder = join(this.store, 'replaced')
    if (!existsSync(folder)) return []
    for (const name of readdirSync(folder))
      if (statSync(join(folder, name)).ctimeMs < since) rmSync(join(folder, name), { recursive: true })
    return readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) => {
      const path = join(entry.parentPath, entry.name)
      return entry.isFile() ? { name: relative(copiesIn(this.store), path), size: statSync(path).size } : []
    })
  }

  /** Of each folder the last snapshot stays, so that the next one has less to copy. */
  private forgetOld(since: number, now: number): SnapshotHistory[] {
    return readdirSync(this.logs).flatMap((name) => {
      const log = join(this.logs, name)
      const history = this.open.get(log)?.history ?? new SnapshotHistory(log)
      const isShorter = history.forget(Math.max(now - longestKept, Math.min(since, history.last) - 1))
      if (history.marks.length > 0) {
        if (isShorter) history.rewrite()
        return history
      }
      this.open.delete(log)
      rmSync(log)
      return []
    })
  }

  private kept(entry: Content | undefined): Kept | undefined {
    if (!entry) return undefined
    if ('link' in entry) return { link: pathOf(entry.link) }
    const { copy, mode, size, modified, changed, inode, isUncertain } = entry
    const isWhole = copy !== undefined && this.copies.isWhole(copy, size)
    return { ...(isWhole && { copy }), mode, size, modified, changed, inode, isUncertain }
  }

  private get logs(): string {
    return join(this.store, 'folders')
  }

  private openStore(): CopyStore {
    mkdirSync(this.logs, { recursive: true })
    chmodSync(this.store, 0o700) // the copies may hold keys
    return new CopyStore(this.store)
  }

  private of(folder: string): FolderSnapshots {
    const log = join(this.logs, createHash('sha256').update(folder).digest('hex').slice(0, 32))
    const known = this.open.get(log)
    if (known && existsSync(log)) return known
    if (!existsSync(this.logs)) this.copies = this.openStore()
    const ownData = bytesOf(realPathOf(dirname(this.store)))
    const opened = new FolderSnapshots({ folder: bytesOf(folder), log, ownData }, this.copies, this.limits)
    this.open.set(log, opened)
    return opened
  }
}

/** Without folders that lie in others. */
function outermost(folders: readonly string[]): string[] {
  const all = [...new Set(folders)]
  return all.filter((folder) => !all.some((other) => other !== folder && isNamedInside(other, folder)))
}
