import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { bytesIn, bytesOf, pathOf } from './bytePaths'
import { copiesIn, CopyStore } from './CopyStore'
import { DeletedBuilds } from './DeletedBuilds'
import { findMoves, type Content } from './findMoves'
import { FolderSnapshots } from './FolderSnapshots'
import { undoLimitMs } from '../../../shared/agent/undoLimitMs'
import { usualLimits } from './limits'
import { isRepository, isUsable } from './repositories'
import type { Change, Kept, Snapshot } from './snapshot'
import { SnapshotHistory } from './SnapshotHistory'

/** What must not be deleted yet. */
export interface Needs {
  /** The copies that an undo needs. */
  needed: readonly string[]
  /** Those of them that only restore a state in the middle of a task. */
  middle?: readonly string[]
  /** Copies that were used since this time are only deleted if the disk is full, except those in `middle`. */
  since: number
  /** The start time of the oldest running command. Nothing that it needs is deleted. */
  running?: number
}

/** The snapshots of all folders, with a common store of copies. All methods block, so they run in a worker. */
export class SnapshotFolders {
  private readonly open = new Map<string, FolderSnapshots>()
  /** The logs that may have new lines since the last flush. */
  private readonly usedLogs = new Set<string>()
  private copies: CopyStore
  private readonly builds: DeletedBuilds

  /** `store` must be directly inside the program's own data folder, which is never part of a snapshot. */
  constructor(
    private readonly store: string,
    private readonly limits = usualLimits,
  ) {
    this.copies = this.openStore()
    this.builds = new DeletedBuilds(store, bytesOf(realPathOf(dirname(store))))
  }

  /**
   * Takes a snapshot of the folders, and of the named files outside of them. Build results are only kept if they are
   * among the entries to be `deleted`.
   */
  take(folders: readonly string[], named: readonly string[], deleted: readonly string[] = []): Snapshot {
    const entries = named.map(entryPathOf)
    const places = outermost(folders.map(realPathOf))
    const taken = places.map((folder) => {
      const inside = entries.filter((path) => path !== folder && isNamedInside(folder, path))
      return { folder, ...this.of(folder).take(inside.map((path) => bytesIn(folder, path))) }
    })
    const repositories = taken
      .flatMap(({ folder }) => this.of(folder).repositories())
      .map((folder) => ({ folder, snapshot: this.of(folder).takeRepository() }))
    const outside = entries.filter(
      (path) => !entryAt(path)?.isDirectory() && !taken.some(({ folder }) => isNamedInside(folder, path)),
    )
    const files = outermost(outside).map((path) => {
      const folder = dirname(path)
      return { folder, snapshot: this.of(folder).takeOnly([bytesOf(basename(path))]) }
    })
    const { builds, problems } = this.builds.keep(places, deleted)
    return {
      ...(builds.length > 0 && { builds }),
      folders: [...taken.map(({ folder, snapshot }) => ({ folder, snapshot })), ...repositories, ...files],
      isWhole: taken.every(({ isWhole }) => isWhole),
      problems: [...taken.flatMap(({ problems }) => problems), ...problems],
    }
  }

  /**
   * Writes all copies and logs to the disk, together with other files of the program, so that a power failure can't take
   * them.
   */
  async flush(files: readonly string[]): Promise<void> {
    const logs = [...this.usedLogs]
    this.usedLogs.clear()
    await this.copies.flush([...files, ...logs, this.logs])
  }

  /** Copies more files of folders that are too large to be copied at once. Returns whether there are others left. */
  copyMore(folders: readonly string[]): boolean {
    return outermost(folders.map(realPathOf)).filter((folder) => this.of(folder).copyMore()).length > 0
  }

  /**
   * Copies what is at these paths if possible. Returns for each path the files in it that have no copy, relative to it.
   * An empty text is the path itself: a file, a folder with too many files, or something outside of the folders.
   */
  findUnkept(folders: readonly string[], paths: readonly string[]): string[][] {
    const found = paths.map(() => [''])
    const entries = paths.map(entryPathOf)
    for (const folder of outermost(folders.map(realPathOf))) {
      const inside = [...entries.keys()].filter((at) => isNamedInside(folder, entries[at]!))
      const unkept = this.of(folder).findUnkept(inside.map((at) => bytesIn(folder, entries[at]!)))
      for (const [index, at] of inside.entries())
        found[at] = unkept[index]!.map((name) => String(pathOf(name)))
    }
    return found
  }

  changesSince({ folders, builds = [] }: Snapshot): Change[] {
    const found = folders.map(({ folder, snapshot }) =>
      isRepository(folder) && isUsable(folder)
        ? { files: this.of(folder).droppedEntries(snapshot), folders: [] }
        : this.of(folder).changesSince(snapshot),
    )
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
    return [...files, ...found.flatMap(({ folders }) => folders), ...this.builds.changesOf(builds)]
  }

  /** Deletes copies to free space. If a file still has the same content, the next snapshot copies it again. */
  release(copies: readonly string[]): void {
    for (const copy of copies) this.copies.remove(copy)
  }

  /** Whether the copies take too much space. Then `prune` must be called. */
  isFull(): boolean {
    return this.copies.bytes > this.limits.storeBytes || this.copies.freeBytes() < this.limits.spareBytes
  }

  /**
   * Deletes everything older than 14 days and then, if the rest is too large, the largest files: first states in the
   * middle of tasks, then copies that only snapshots use, since the next snapshot can make them again, and last what an
   * undo of a whole task needs. Returns the names of the deleted copies that an undo needs.
   */
  prune({ needed, middle = [], since, running = Infinity }: Needs, now = Date.now()): string[] {
    // The folder in which earlier program versions kept copies.
    rmSync(join(dirname(this.store), 'snapshots'), { recursive: true, force: true })
    const isNeeded = new Set(needed)
    const isMiddle = new Set(middle)
    const isSeen = new Set<string>()
    const isRecent = new Set<string>()
    const isInUse = new Set<string>()
    for (const history of this.forgetOld(since, now)) {
      for (const copy of history.copies()) isSeen.add(copy)
      for (const copy of history.copies(since)) isRecent.add(copy)
      for (const copy of history.copies(Math.min(running, history.last))) isInUse.add(copy)
    }
    const copies = this.copies.list().filter(({ name, changed }) => {
      if (changed > since) isRecent.add(name)
      if (isNeeded.has(name) || isSeen.has(name)) return true
      if (changed <= since) this.copies.remove(name)
      return false // a new copy's change is about to be recorded
    })
    const files = [...copies, ...this.replacedFiles(now - undoLimitMs)].toSorted((a, b) => b.size - a.size)
    const used = files.reduce((sum, { size }) => sum + size, 0)
    const diskRoom = used + this.copies.freeBytes() - this.limits.spareBytes
    const room = Math.min(this.limits.storeBytes, diskRoom)
    const stages = files.map((file) => {
      const { name } = file
      if (isMiddle.has(name) && !isInUse.has(name)) return { ...file, stage: 0, room }
      const isLast = isNeeded.has(name) || !isSeen.has(name)
      return isRecent.has(name)
        ? { ...file, stage: isLast ? 4 : 3, room: diskRoom }
        : { ...file, stage: isLast ? 2 : 1, room }
    })
    const deleted: string[] = []
    let left = used
    for (const { name, size, room } of stages.toSorted((a, b) => a.stage - b.stage)) {
      if (left <= room || (running < Infinity && isInUse.has(name))) continue
      this.copies.remove(name)
      left -= size
      if (isNeeded.has(name)) deleted.push(name)
    }
    return deleted
  }

  /** Deletes old files that an undo has replaced, and returns the others by their paths relative to the copies. */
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

  /** Deletes old snapshots except the last one of each folder, so that the next snapshot has less to copy. */
  private forgetOld(since: number, now: number): SnapshotHistory[] {
    return readdirSync(this.logs).flatMap((name) => {
      const log = join(this.logs, name)
      const history = this.open.get(log)?.history ?? new SnapshotHistory(log)
      const isShorter = history.forget(Math.max(now - undoLimitMs, Math.min(since, history.last) - 1))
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
    chmodSync(this.store, 0o700) // the copies may contain keys
    return new CopyStore(this.store)
  }

  private of(folder: string): FolderSnapshots {
    const log = join(this.logs, createHash('sha256').update(folder).digest('hex').slice(0, 32))
    const known = this.open.get(log)
    this.usedLogs.add(log)
    if (known && existsSync(log)) return known
    if (!existsSync(this.logs)) this.copies = this.openStore()
    const ownData = bytesOf(realPathOf(dirname(this.store)))
    const opened = new FolderSnapshots({ folder: bytesOf(folder), log, ownData }, this.copies, this.limits)
    this.open.set(log, opened)
    return opened
  }
}

/** Removes folders that are inside others. */
function outermost(folders: readonly string[]): string[] {
  const all = [...new Set(folders)]
  return all.filter((folder) => !all.some((other) => other !== folder && isNamedInside(other, folder)))
}
