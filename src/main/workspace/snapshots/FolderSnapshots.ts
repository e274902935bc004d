import { lstatSync, readlinkSync, type Stats } from 'node:fs'
import { sep } from 'node:path'
import { isMissing } from '../../base/files/fileEntry'
import { foldersAbove, pathOf, type FilePath } from './bytePaths'
import type { CopyStore } from './CopyStore'
import { entryOf, identityOf, isUnchanged, markIfFresh } from './fileState'
import type { Content, Difference } from './findMoves'
import { findFolderChanges } from './findFolderChanges'
import type { Limits } from './limits'
import { changedParts, isRepository, namedCommits, packedList, packedNames, stashLists } from './repositories'
import type { Change } from './snapshot'
import { isClosed, SnapshotHistory } from './SnapshotHistory'
import type { Entry, FileEntry } from './snapshotLog'
import { walkFolder } from './walkFolder'

const wholeFolder = ['']
const writtenWithinMs = 2000
const dayMs = 86_400_000

interface Place {
  /** The real path of the folder. All paths in this class have one character per byte. */
  folder: string
  /** The file that records the content of the folder at each snapshot. */
  log: string
  /** The program's own data, which is never part of a snapshot. */
  ownData: string
}

interface Recording {
  /** Whether the number of files doesn't matter. */
  mayBeLarge?: boolean
  /** Files and folders that are copied in any case. */
  named?: readonly string[]
  /** If the folder has too many bytes, at most this number of them is copied. */
  step?: number
}

/**
 * The snapshots of one folder: a log of its content at each snapshot. The copies of its files are in a common store.
 */
export class FolderSnapshots {
  readonly history: SnapshotHistory
  private isTooLarge = false
  /** The largest files that are copied. Infinity unless the folder has too many bytes to copy them all. */
  private largestCopied = Infinity
  /** Whether files are left that could be copied. */
  private hasMore = false
  private losses = noLosses()
  private readonly objectFolders = new Map<string, number>()

  constructor(
    private readonly place: Place,
    private readonly copies: CopyStore,
    private readonly limits: Limits,
  ) {
    this.history = new SnapshotHistory(place.log)
  }

  /** Takes a snapshot. If the folder is too large, only the `named` paths are recorded. */
  take(named: readonly string[]): { snapshot: number; isWhole: boolean; problems: string[] } {
    this.losses = noLosses()
    this.isTooLarge ||= !this.recordChanges(wholeFolder, { named })
    const only = this.isTooLarge ? this.recordNamed(named) : undefined
    const isHeavy = this.largestCopied < Infinity
    const { snapshot } = this.history.mark(only)
    this.save()
    const problems = problemsOf(this.losses, only && pathOf(this.place.folder))
    return { snapshot, isWhole: !only && !isHeavy && this.losses.noRoom === 0, problems }
  }

  /** Copies more files of a folder that has too many bytes to copy them at once. Returns whether there are others left. */
  copyMore(): boolean {
    if (this.isTooLarge || this.largestCopied === Infinity) return false
    this.hasMore = false
    this.recordChanges(wholeFolder, { step: this.limits.stepBytes })
    this.save()
    return this.hasMore
  }

  /**
   * Copies the named files and folders if possible. Returns for each of them the files in it that have no copy, relative
   * to it. An empty text stands for the whole folder, or for a named path itself.
   */
  findUnkept(named: readonly string[]): string[][] {
    if (named.includes('')) this.isTooLarge ||= !this.recordChanges(wholeFolder)
    const recorded = new Set(this.recordNamed(named.filter(Boolean)))
    this.save()
    return named.map((name) => {
      if (name ? !recorded.has(name) : this.isTooLarge) return ['']
      if (!isFolder(this.history.latest(name))) return this.hasNoCopy(name) ? [''] : []
      const isWithin = insideTest([name])
      const unkept = [...this.history.paths].filter((path) => isWithin(path) && this.hasNoCopy(path))
      return unkept.map((path) => (name ? path.slice(name.length + 1) : path))
    })
  }

  /** Takes a snapshot of only the `named` paths. */
  takeOnly(named: readonly string[]): number {
    const { snapshot } = this.history.mark(this.recordNamed(named))
    this.save()
    return snapshot
  }

  /**
   * Returns changed files by their absolute paths. Moves between folders are found later, from the changes of all
   * folders.
   */
  changesSince(snapshot: number): { files: Difference[]; folders: Change[] } {
    const mark = this.history.marks.find((mark) => mark.snapshot === snapshot)
    if (!mark) throw new Error('这份快照已被清理，无法得知之后的改动')
    const starts = mark.only ?? wholeFolder
    // If the folder has become too large since, new files are ignored.
    if (!this.recordChanges(starts)) this.recordChanges(this.knownFiles(), { mayBeLarge: true })
    this.save()
    const isWithin = insideTest(starts)
    const paths = [...this.history.paths].filter(
      (path) => this.history.hasChangedSince(path, snapshot) && isWithin(path),
    )
    const files = paths.flatMap((path) => this.differenceAt(path, snapshot) ?? [])
    const folders = findFolderChanges(paths, files, this.history, snapshot)
    return {
      files: files.map((difference) => ({ ...difference, path: this.absolute(difference.path) })),
      folders: folders.map((change) => ({ ...change, path: this.pathOf(change.path) })),
    }
  }

  /** Takes a snapshot of a repository, as far as its size allows. */
  takeRepository(): number {
    const folder = this.pathOf('')
    const isFirst = this.objectFolders.size === 0
    const parts = changedParts(String(folder), this.objectFolders)
    this.recordChanges(isFirst ? wholeFolder : parts)
    const { snapshot } = this.history.mark(undefined)
    this.save()
    return snapshot
  }

  /**
   * Returns what restores removed branches, tags and stashed changes. They come back with the command's other changes. An
   * added entry stays, because it may be somebody else's.
   */
  droppedEntries(snapshot: number): Difference[] {
    this.recordChanges([...stashLists, packedList, ...namedCommits])
    this.save()
    const stashes = stashLists.flatMap((path) => this.differenceAt(path, snapshot) ?? [])
    const packed = this.differenceAt(packedList, snapshot)
    const isNamed = insideTest(namedCommits)
    const removed = [...this.history.paths]
      .filter((path) => isNamed(path) && this.history.hasChangedSince(path, snapshot))
      .flatMap((path) => this.differenceAt(path, snapshot) ?? [])
      .filter(({ before, after }) => before && !after)
    const listed = packedNames(this.absolute('')) // git moves the names into its list from time to time
    const dropped = [
      ...(stashes.some(isShorter) ? stashes : []),
      ...(packed && isShorter(packed)
        ? [packed, ...removed]
        : removed.filter(({ path }) => !listed.has(path))),
    ]
    return dropped.map((each) => ({ ...each, path: this.absolute(each.path), isSide: true }))
  }

  /** Returns the repositories in this folder, whose content is recorded apart. */
  repositories(): string[] {
    return [...this.history.paths]
      .filter((path) => isRepository(path) && isClosed(this.history.latest(path)))
      .map((path) => this.pathOf(path))
      .filter((path) => typeof path === 'string')
  }

  /** Records the named files and folders, except folders with too many files. Returns the recorded ones. */
  private recordNamed(named: readonly string[]): string[] {
    if (named.length === 0 || this.recordChanges(named, { named })) return [...named]
    return named.filter((path) => this.recordChanges([path], { named }))
  }

  /** Records what has changed below these paths. Returns false and records nothing if there are too many files. */
  private recordChanges(
    starts: readonly string[],
    { mayBeLarge = false, named = [], step = this.limits.stepBytes / 10 }: Recording = {},
  ): boolean {
    const { folderFiles, folderBytes, fileBytes } = this.limits
    const seen = new Set<string>()
    const found: [path: string, stats: Stats | undefined][] = []
    const folders: [path: string, mode: number][] = []
    const sizes: number[] = []
    let files = 0
    const isDone = walkFolder({
      folder: this.place.folder,
      starts,
      ownData: this.place.ownData,
      onFile: (path, stats) => {
        seen.add(path)
        files++
        if (stats.size <= fileBytes) sizes.push(stats.size)
        if (!this.isKnown(path, stats)) found.push([path, stats])
        return mayBeLarge || files <= folderFiles
      },
      onFolder: (path, { mode }) => {
        seen.add(path)
        folders.push([path, mode & 0o7777])
      },
      wasEntered: (path) => isFolder(this.history.latest(path)),
      onClosed: (path, isRefused) => {
        seen.add(path)
        found.push([path, undefined])
        if (isRefused) this.losses.unreadable++
      },
    })
    if (!isDone) return false
    if (starts === wholeFolder) this.largestCopied = largestWithin(folderBytes, sizes)
    const isNamed = insideTest(named)
    const largestNamed = largestWithin(
      folderBytes,
      found.flatMap(([path, stats]) => (stats && stats.size <= fileBytes && isNamed(path) ? stats.size : [])),
    )
    const moved = this.missingFiles(seen, new Map(found))
    const room = { bytes: this.copies.freeBytes() - this.limits.spareBytes }
    let left = this.largestCopied < Infinity ? step : Infinity
    const entryAt = (path: string, stats: Stats | undefined): Entry | null => {
      if (!stats) return { closed: true }
      const known = this.entryOfMoved(path, stats, moved)
      if (known) return known
      if (stats.size <= largestNamed && isNamed(path)) return this.keep(path, stats, room, true)
      if (stats.size > this.largestCopied) return entryOf(stats)
      if (stats.size > left) {
        this.hasMore = true
        return entryOf(stats)
      }
      const entry = this.keep(path, stats, room, false)
      if (entry && 'copy' in entry) left -= stats.size
      return entry
    }
    // If the disk is nearly full, as many files as possible are copied.
    found.sort(([, a], [, b]) => (a?.size ?? 0) - (b?.size ?? 0))
    const entries = found.map(([path, stats]) => [path, entryAt(path, stats)] as const)
    for (const [path, entry] of entries) this.history.record(path, entry)
    for (const [path, folder] of folders) this.history.record(path, { folder })
    this.recordDeletions(starts, seen)
    return true
  }

  /** Returns the entries of files that are no longer at their paths, by their identity. */
  private missingFiles(
    seen: ReadonlySet<string>,
    found: ReadonlyMap<string, Stats | undefined>,
  ): Map<string, FileEntry> {
    const gone = new Map<string, FileEntry>()
    if (found.size === 0) return gone
    for (const path of this.history.paths) {
      const entry = this.history.latest(path)
      if (entry && 'size' in entry && (found.has(path) || !seen.has(path))) gone.set(identityOf(entry), entry)
    }
    return gone
  }

  /** Returns the entry of a moved file, which needs no second copy. */
  private entryOfMoved(
    path: string,
    stats: Stats,
    gone: ReadonlyMap<string, FileEntry>,
  ): FileEntry | undefined {
    const now = entryOf(stats)
    const old = stats.isFile() ? gone.get(identityOf(now)) : undefined
    if (!old || !this.isCopied(old) || old === this.history.latest(path)) return undefined
    // A move doesn't change the modification time, so an old one still reveals the next write.
    return { ...(Date.now() - now.modified > 2000 ? now : markIfFresh(now)), copy: old.copy }
  }

  private isKnown(path: string, stats: Stats): boolean {
    const entry = this.history.latest(path)
    if (!entry || !('size' in entry) || !stats.isFile()) return false
    return (this.isCopied(entry) || stats.size > this.limits.fileBytes) && isUnchanged(entry, stats)
  }

  /** Whether the copy certainly has the same content as the file, as long as the file is unchanged. */
  private isCopied({ copy, size, isFresh, isUncertain }: FileEntry): boolean {
    return copy !== undefined && !isFresh && !isUncertain && this.copies.has(copy, size)
  }

  private hasNoCopy(path: string): boolean {
    const entry = this.history.latest(path)
    return entry !== null && 'size' in entry && entry.copy === undefined
  }

  /** Copies a file. Small files that a command names may also use the disk space that stays free otherwise. */
  private keep(path: string, stats: Stats, room: { bytes: number }, isNamed: boolean): Entry | null {
    const place = this.pathOf(path)
    try {
      if (stats.isSymbolicLink()) return { link: readlinkSync(place, 'latin1') }
      const now = entryOf(stats)
      if (now.size > this.limits.fileBytes) return now
      if (now.size > room.bytes && !(isNamed && now.size <= this.limits.smallBytes)) {
        this.losses.noRoom++
        return now
      }
      room.bytes -= now.size
      const entry = this.copies.keep(place, stats)
      if (entry?.isUncertain) this.losses.uncertain++
      return entry ?? null
    } catch (error) {
      if (isMissing(error) && !lstatSync(place, { throwIfNoEntry: false })) return null
      const known = this.knownWithoutReading(path, stats)
      if (known) return known
      if (isFull(error)) {
        this.losses.noRoom++
        room.bytes = 0
      } else this.losses.unreadable++
      return stats.isFile() ? entryOf(stats) : null
    }
  }

  /** Returns the entry of a file that has only lost its read permission, so its content is known. */
  private knownWithoutReading(path: string, stats: Stats): FileEntry | undefined {
    const old = this.history.latest(path)
    const isSameFile = old && 'size' in old && isUnchanged({ ...old, changed: stats.ctimeMs }, stats)
    return isSameFile && old.copy !== undefined ? { ...entryOf(stats), copy: old.copy } : undefined
  }

  private recordDeletions(starts: readonly string[], seen: ReadonlySet<string>): void {
    const isWithin = insideTest(starts)
    const isShutAway = (path: string) =>
      foldersAbove(path).some((folder) => seen.has(folder) && isClosed(this.history.latest(folder)))
    for (const path of this.history.paths)
      if (!seen.has(path) && this.history.latest(path) && isWithin(path) && !isShutAway(path))
        this.history.record(path, null)
  }

  private differenceAt(path: string, snapshot: number): Difference | undefined {
    const before = contentOf(this.history.at(path, snapshot))
    const after = contentOf(this.history.latest(path))
    if (!before && this.history.isInClosedFolder(path, snapshot)) return undefined
    if (!isSame(before, after)) return { path, before, after }
    if (!before || !after || 'link' in before || 'link' in after) return undefined
    if (before.modified === after.modified) return undefined
    // A modification time that differs from the time of the change was set on purpose.
    const isSide = after.changed - after.modified < writtenWithinMs
    // Builds rewrite the same files again and again.
    if (isSide && after.modified - before.modified < dayMs) return undefined
    return { path, before, after, ...(isSide && { isSide }) }
  }

  private knownFiles(): string[] {
    return [...this.history.paths].filter((path) => contentOf(this.history.latest(path)))
  }

  private save(): void {
    try {
      this.history.save()
    } catch {
      // The disk is full, which was already noticed while copying. The next save writes these lines too.
    }
  }

  private pathOf(path: string): FilePath {
    return pathOf(this.absolute(path))
  }

  private absolute(path: string): string {
    const whole = path ? `${this.place.folder}/${path}` : this.place.folder
    return sep === '/' ? whole : whole.replaceAll('/', sep)
  }
}

function isShorter({ before, after }: Difference): boolean {
  const sizeOf = (content: Content | undefined) => (content && 'size' in content ? content.size : 0)
  return sizeOf(before) > sizeOf(after)
}

function isFolder(entry: Entry | null): boolean {
  return entry !== null && 'folder' in entry
}

function contentOf(entry: Entry | null): Content | undefined {
  return entry && ('size' in entry || 'link' in entry) ? entry : undefined
}

/** Whether two files have the same content and permissions. */
function isSame(a: Content | undefined, b: Content | undefined): boolean {
  if (!a || !b) return a === b
  if ('link' in a || 'link' in b) return 'link' in a && 'link' in b && a.link === b.link
  if (a.mode !== b.mode || a.size !== b.size) return false
  return a.copy === undefined || b.copy === undefined ? hasSameTimes(a, b) : a.copy === b.copy
}

function hasSameTimes(a: FileEntry, b: FileEntry): boolean {
  return a.modified === b.modified && a.inode === b.inode
}

/** Returns the size up to which files fit into a number of bytes, the smallest first. Infinity if all of them do. */
function largestWithin(bytes: number, sizes: number[]): number {
  if (sizes.reduce((sum, size) => sum + size, 0) <= bytes) return Infinity
  let left = bytes
  const tooLarge = sizes.toSorted((a, b) => a - b).find((size) => (left -= size) < 0)
  return tooLarge! - 1
}

function insideTest(starts: readonly string[]): (path: string) => boolean {
  if (starts.length === 0) return () => false
  const places = new Set(starts)
  return (path) => places.has(path) || foldersAbove(path).some((folder) => places.has(folder))
}

function isFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
}

function noLosses() {
  return { noRoom: 0, unreadable: 0, uncertain: 0 }
}

function problemsOf(losses: ReturnType<typeof noLosses>, largeFolder: FilePath | undefined): string[] {
  const { noRoom, unreadable, uncertain } = losses
  return [
    largeFolder && `“${largeFolder}”太大，只有命令里写明的文件能撤销`,
    noRoom && `磁盘空间不足，有 ${noRoom} 个文件无法撤销`,
    unreadable && `有 ${unreadable} 个文件或文件夹无法读取，不能撤销`,
    uncertain && `有 ${uncertain} 个文件正在被写入，撤销后可能不完整`,
  ].filter((text) => typeof text === 'string')
}
