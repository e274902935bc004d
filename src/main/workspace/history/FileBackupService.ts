import { lstat, readFile, readlink } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { BackupDiff } from '../../../shared/agent/work'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { readDocumentBytes } from '../../base/documents/readDocument'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { entryPathOf, realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import { textOf } from '../files/textFormat'
import { usualLimits } from '../snapshots/limits'
import type { Kept } from '../snapshots/snapshot'
import { adoptFormerBackups } from './adoptFormerBackups'
import { type Change, ChangeLog, type Version } from './ChangeLog'
import { fileQueue } from './fileQueue'
import { undoChanges, type UndoOutcome } from './undoChanges'

/** What the user saves within this time is one change: a hundred savings must not push out those of tasks. */
const USER_CHANGE_MS = 600_000
/** No page shows the text of a larger file. */
const longestShown = 5_000_000

/** How many changes of tasks a file has gone through: of the current one, and of earlier ones. */
interface BackupCounts {
  total: number
  task: number
  history: number
}

/** What a command has done to one file or folder; nothing before it, or after it, where there was none. */
export interface CommandChange {
  /** The entry itself, links on the way to it followed. */
  path: string
  before?: Kept
  after?: Kept
  from?: { path: string; mode: number; modified: number }
  isSide?: true
}

interface Command {
  taskId: string
  /** When the command began. */
  begun: number
  /** The program ended while it took in what the command had done: some of that is recorded already. */
  isCutOff?: boolean
}

let service: FileBackupService | undefined

/** Called once at start-up. */
export function initFileBackupService(folder = join(userDataFolder(), 'history')): FileBackupService {
  return (service = new FileBackupService(folder))
}

export function getBackupService(): FileBackupService {
  if (!service) throw new Error('FileBackupService not initialized. Call initFileBackupService() first.')
  return service
}

/** Whether a file was there before its latest change. */
export const wasThereBefore = async (path: string): Promise<boolean> =>
  (await service?.latestChange(path))?.before != null

/** Keeps what each write replaced, so that it can be undone, also after a restart. */
export class FileBackupService {
  private readonly log: ChangeLog
  private readonly adoptions = new KeyedQueue()
  private readonly stuckBackups = new Set<string>()

  constructor(folder: string) {
    this.log = new ChangeLog(folder)
  }

  /** To be called before a write or, with `isDeletion`, before the file goes. Without a task it is the user's. */
  async backup(path: string, taskId = '', isDeletion = false): Promise<string> {
    const file = entryPathOf(path)
    const latest = (await this.changesAt(file)).at(-1)
    const continued = !taskId && latest && (await this.isContinued(latest)) ? latest.id : undefined
    if (continued) return continued
    const id = this.log.newId()
    const time = this.log.newTime()
    const before = await this.versionAt(file, latest, isDeletion)
    await this.log.add([...(await this.newFolders(file, taskId)), { id, path: file, taskId, time, before }])
    return id
  }

  /** Notes the file as the write left it. */
  async saveAfter(id: string): Promise<void> {
    await this.log.open()
    const change = this.log.get(id)
    if (change) await this.log.end(change, await this.versionAt(change.path))
  }

  /** Forgets the backup of a write that failed, if that left the file as it was. */
  async discard(id: string): Promise<void> {
    const change = this.log.get(id)
    if (change && !change.after && (await this.isAsBefore(change))) await this.log.drop([change])
  }

  /**
   * Takes in what a command has done. What others have written since it began is not its doing. Returns the changes
   * that are its own.
   */
  async record(found: readonly CommandChange[], { taskId, begun, isCutOff }: Command): Promise<Change[]> {
    await this.log.open()
    const command = this.log.newId()
    const time = this.log.newTime()
    const known: Change[] = []
    const changes: Change[] = []
    for (const { path, before, after, from, isSide } of found) {
      // A write that is under way there belongs to its own task.
      await fileQueue.drained(path)
      const others = this.log.of(path).filter(({ time, ended = time }) => ended > begun)
      const same = others.find((change) => isLeftBy(change, after))
      if (same && isCutOff && same.taskId === taskId && same.command) known.push(same)
      if (same) continue
      const last = others.at(-1)
      changes.push({
        ...{ id: this.log.newId(), path, taskId, time, command },
        before: last?.after === undefined ? versionOf(before) : last.after,
        after: versionOf(after),
        ...(from && { movedFrom: from.path, former: { mode: from.mode, modified: from.modified } }),
        ...(isSide && { isSide }),
      })
    }
    await this.log.add(changes)
    return [...known, ...changes]
  }

  /** What one write changed, the newest when no id is given; undefined when that can't be told. */
  async getDiff(path: string, id?: string): Promise<BackupDiff | undefined> {
    const changes = await this.historyOf(path)
    const change = id === undefined ? changes.at(-1) : changes.find((change) => change.id === id)
    return change && this.diffOver(change, change)
  }

  /** What a task has made of a file until now, and whether there was none before; undefined when that can't be told. */
  async getTaskDiff(
    path: string,
    taskId: string,
  ): Promise<(BackupDiff & { isNewFile: boolean }) | undefined> {
    const first = (await this.historyOf(path)).find((change) => change.taskId === taskId)
    const diff = first && (await this.diffOver(first))
    return diff && { ...diff, isNewFile: first.before === null && first.movedFrom === undefined }
  }

  /** What a task has made of a file by one change up to another; undefined when that can't be told. */
  async getDiffOver(path: string, firstId: string, lastId: string): Promise<BackupDiff | undefined> {
    const changes = await this.historyOf(path)
    const [first, last] = [firstId, lastId].map((id) => changes.find((change) => change.id === id))
    return first && last && this.diffOver(first, last)
  }

  async latestChange(path: string): Promise<Change | undefined> {
    return (await this.historyOf(path)).at(-1)
  }

  /** How many changes of tasks can be undone. */
  async getTaskBackupCount(path: string, taskId: string): Promise<BackupCounts> {
    const changes = (await this.historyOf(path)).filter((change) => change.taskId)
    const task = changes.filter((change) => change.taskId === taskId).length
    return { total: changes.length, task, history: changes.length - task }
  }

  /** Takes these changes back as one. `mayReplace`: also where others have changed the same place since. */
  async undo(
    changes: readonly { filePath: string; backupId: string }[],
    mayReplace = false,
  ): Promise<UndoOutcome> {
    for (const folder of new Set(changes.map(({ filePath }) => dirname(filePath)))) await this.adopt(folder)
    return undoChanges(
      this.log,
      changes.map(({ backupId }) => backupId),
      mayReplace,
    )
  }

  /** Forgets deletions. Returns the copies that nobody needs any more. */
  async release(ids: readonly string[]): Promise<string[]> {
    await this.log.open()
    const changes = ids.flatMap((id) => this.log.get(id) ?? [])
    await this.log.drop(changes)
    const needed = new Set(this.log.copies())
    return changes.flatMap(({ before }) => before?.copy ?? []).filter((copy) => !needed.has(copy))
  }

  /** Takes a change back only while nothing newer is there. */
  async undoLatest(path: string, id: string): Promise<boolean> {
    if ((await this.historyOf(path)).at(-1)?.id !== id) return false
    return (await undoChanges(this.log, [id])).undone.length > 0
  }

  /** Forgets changes after 14 days. Returns the copies that the others need. */
  async dropOld(): Promise<string[]> {
    await this.log.open()
    await this.log.dropOld()
    return this.log.copies()
  }

  /** A link has a history of its own where it was itself what changed. */
  private async historyOf(path: string): Promise<Change[]> {
    const entry = entryPathOf(path)
    const changes = await this.changesAt(entry)
    const file = realPathOf(path)
    return changes.length > 0 || file === entry ? changes : this.changesAt(file)
  }

  /** Oldest first. A backup whose write never came, since the program was killed before it, is no change. */
  private async changesAt(file: string): Promise<Change[]> {
    await this.adopt(dirname(file))
    const all = this.log.of(file).filter(({ isSide }) => !isSide)
    const changes: Change[] = []
    for (const [at, change] of all.entries()) {
      const next = all[at + 1]
      const isDone = change.after !== undefined || !(await this.isAsBefore(change, next?.before))
      if (isDone) changes.push(change)
    }
    return changes
  }

  private async adopt(folder: string): Promise<void> {
    await this.log.open()
    await this.adoptions.run('', () => adoptFormerBackups(this.log, join(folder, 'file'), this.stuckBackups))
  }

  /** Whether a file still is, or was at a later time, as it was before the change. */
  private async isAsBefore({ path, before }: Change, later?: Version | null): Promise<boolean> {
    const now = later === undefined ? await bytesAt(path) : await this.bytesOf(later)
    const then = await this.bytesOf(before)
    return now && then ? now.equals(then) : now === then
  }

  /** Whether a saving of the user only goes on with the latest one. */
  private async isContinued({ taskId, time, path, after }: Change): Promise<boolean> {
    if (taskId || !after || Date.now() - time > USER_CHANGE_MS) return false
    const [now, then] = [await bytesAt(path), await this.bytesOf(after)]
    return now !== undefined && then !== undefined && now.equals(then)
  }

  /** The folders that have yet to be made for a file: they go with it. */
  private async newFolders(file: string, taskId: string): Promise<Change[]> {
    const folders: Change[] = []
    for (let path = dirname(file); !(await lstat(path).catch(ignoreAbsent)); path = dirname(path))
      folders.push({
        ...{ id: this.log.newId(), path, taskId, time: this.log.newTime() },
        ...{ before: null, after: { isFolder: true as const }, isSide: true as const },
      })
    return folders
  }

  /** With a copy, unless the latest change has left one that still holds. */
  private async versionAt(file: string, latest?: Change, isDeletion = false): Promise<Version | null> {
    const found = await lstat(file).catch(ignoreAbsent)
    if (!found || found.isDirectory()) return null
    if (found.isSymbolicLink()) return { link: await readlink(file) }
    const { mode, size, mtimeMs: modified, ino: inode } = found
    const known = latest?.after
    const isKnown = known?.copy && known.inode === inode && known.modified === modified && known.size === size
    // Snapshots have no copy of such a file, which would share it.
    const isTaken = isDeletion && found.nlink === 1 && size > usualLimits.fileBytes
    const copy = isKnown ? known.copy : await (isTaken ? this.log.take(file) : this.log.copy(file))
    return { copy, mode: mode & 0o7777, size, modified, inode }
  }

  /** What a version held, or where a link pointed; undefined when there was nothing, or its copy has gone. */
  private async bytesOf(version: Version | null): Promise<Buffer | undefined> {
    if (version?.link !== undefined) return Buffer.from(version.link)
    return version?.copy === undefined
      ? undefined
      : readFile(this.log.copyPath(version.copy)).catch(ignoreAbsent)
  }

  /** Up to the file as it is now when no last change is given. */
  private async diffOver(first: Change, last?: Change): Promise<BackupDiff | undefined> {
    const before = await this.bytesShown(first.before)
    const after =
      last?.after === undefined
        ? await bytesAt(first.path).then(orNothing, () => undefined) // closed to us
        : await this.bytesShown(last.after)
    if (before === undefined || after === undefined) return undefined
    return shownTexts(first.path, before ?? undefined, after ?? undefined)
  }

  /** Null where there was nothing, and undefined when the copy has been cleared away. */
  private async bytesShown(version: Version | null): Promise<Buffer | null | undefined> {
    if (!version || version.isFolder) return null
    const isShown = version.link !== undefined || (version.copy && (version.size ?? 0) <= longestShown)
    return isShown ? this.bytesOf(version) : noText
  }
}

/** Whether a change has left a file as it is after a command. */
function isLeftBy({ after: left }: Change, after: Kept | undefined): boolean {
  if (!left || !after) return left === null && !after
  if ('link' in after) return left.link === String(after.link)
  if ('isFolder' in after) return left.isFolder === true
  if (left.size !== after.size) return false
  if (left.inode === after.inode && left.modified === after.modified) return true
  return after.copy !== undefined && left.copy === after.copy
}

function versionOf(kept: Kept | undefined): Version | null {
  if (!kept) return null
  if ('link' in kept) return { link: String(kept.link) }
  if ('isFolder' in kept) return kept
  const { copy, mode, size, modified, inode } = kept
  return { ...(copy !== undefined && { copy }), mode, size, modified, inode }
}

/** A zero says that it is no text. */
const noText = Buffer.from('\0')
const orNothing = (bytes: Buffer | undefined) => bytes ?? null

/** What the page compares: of an office file its words. One that came or went is not read. */
async function shownTexts(file: string, before?: Buffer, after?: Buffer): Promise<BackupDiff> {
  if (!isReadableDocument(file) || extname(file).toLowerCase() === '.pdf')
    return { original: before ? textOf(before) : '', modified: after ? textOf(after) : '' }
  if (!before || !after) return { original: '', modified: '' }
  const read = (bytes: Buffer) => readDocumentBytes(basename(file), new Uint8Array(bytes)).catch(() => '')
  const [original, modified] = await Promise.all([read(before), read(after)])
  return { original, modified }
}

/** What a file holds, or where a link points. */
async function bytesAt(path: string): Promise<Buffer | undefined> {
  const found = await lstat(path).catch(ignoreAbsent)
  if (!found || found.isDirectory()) return undefined
  return found.isSymbolicLink() ? Buffer.from(await readlink(path)) : readFile(path)
}
