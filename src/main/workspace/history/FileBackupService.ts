import { lstat, readFile, readlink } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { BackupDiff } from '../../../shared/agent/work'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { readDocumentBytes } from '../../base/documents/readDocument'
import { ignoreMissing } from '../../base/files/fileEntry'
import { entryPathOf, foldersUpFrom, realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import { textOf } from '../files/textFormat'
import { usualLimits } from '../snapshots/limits'
import type { Kept } from '../snapshots/snapshot'
import { adoptFormerBackups } from './adoptFormerBackups'
import { type Change, ChangeLog, type UndoneChange, type Version } from './ChangeLog'
import { fileQueue } from './fileQueue'
import { redoChanges, undoChanges, type UndoOutcome } from './undoChanges'

/** All saves of the user within this time count as one change. */
const USER_CHANGE_MS = 600_000
/** The page shows no diff of larger files. */
const longestShown = 5_000_000

/** The number of changes that tasks made to a file: the current task (`task`) and earlier ones (`history`). */
interface BackupCounts {
  total: number
  task: number
  history: number
}

/** What a command did to one file or folder. `before` and `after` are undefined if the path didn't exist then. */
export interface CommandChange {
  /** The path, with links in its parent folders resolved. */
  path: string
  before?: Kept
  after?: Kept
  from?: { path: string; mode: number; modified: number }
  isSide?: true
}

/** The states of a file before and after some changes. `after` is undefined if it is unknown. */
export interface FileStates {
  before: Version | null
  after: Version | null | undefined
}

interface Command {
  taskId: string
  /** When the command began. */
  begun: number
  /** The program was killed while it recorded the command's changes, so some of them may be recorded already. */
  isCutOff?: boolean
}

let service: FileBackupService | undefined

/** Creates the service; called once at startup. */
export function initFileBackupService(folder = join(userDataFolder(), 'history')): FileBackupService {
  return (service = new FileBackupService(folder))
}

/** Returns undefined if no service was created, as in tests that need no backups. */
export const backupServiceIfAny = () => service

export function getBackupService(): FileBackupService {
  if (!service) throw new Error('FileBackupService not initialized. Call initFileBackupService() first.')
  return service
}

/** Whether a file existed before its latest change. */
export const existedBefore = async (path: string): Promise<boolean> =>
  (await service?.latestChange(path))?.before != null

/** Keeps the former content of every file that is written, so that changes can be undone, even after a restart. */
export class FileBackupService {
  private readonly log: ChangeLog
  private readonly adoptions = new KeyedQueue()
  private readonly stuckBackups = new Set<string>()

  constructor(folder: string) {
    this.log = new ChangeLog(folder)
  }

  /**
   * Records a file's content; called before a write or, with `isDeletion`, a deletion. An empty task id means the
   * user.
   */
  async backup(path: string, taskId = '', isDeletion = false): Promise<string> {
    const file = entryPathOf(path)
    const latest = (await this.changesAt(file)).at(-1)
    const continued = !taskId && latest && (await this.isContinued(latest)) ? latest.id : undefined
    if (continued) return continued
    const id = this.log.newId()
    const time = this.log.newTime()
    const before = await this.versionAt(file, latest, isDeletion)
    await this.log.add([...(await this.newFolders(file, taskId)), { id, path: file, taskId, time, before }])
    const isOnDisk = !before?.copy || (await this.log.isFlushed(before))
    await this.log.flush(...(isOnDisk ? [] : [before.copy!]))
    return id
  }

  /** Records the file's content after the write. */
  async saveAfter(id: string): Promise<void> {
    await this.log.open()
    const change = this.log.get(id)
    if (!change) return
    const after = await this.versionAt(change.path)
    await this.log.end(change, after)
    // Not awaited, because an undo works without this copy. The next change of the file needs it on the disk.
    void this.flush(...(after?.copy ? [after.copy] : [])).catch(warn)
  }

  /** Writes the record of all changes and these copies to the disk, so that they survive a power failure. */
  flush(...copies: string[]): Promise<void> {
    return this.log.flush(...copies)
  }

  /** Forgets the backup of a failed write if the file is unchanged. */
  async discard(id: string): Promise<void> {
    const change = this.log.get(id)
    if (change && !change.after && (await this.isUnchanged(change.path, change.before)))
      await this.log.drop([change])
  }

  /**
   * Records what a command did, and returns the changes that belong to it. Changes that others have recorded since
   * the command began are left out.
   */
  async record(found: readonly CommandChange[], { taskId, begun, isCutOff }: Command): Promise<Change[]> {
    await this.log.open()
    const command = this.log.newId()
    const time = this.log.newTime()
    const known: Change[] = []
    const changes: Change[] = []
    for (const { path, before, after, from, isSide } of found) {
      // Wait for a write that is in progress: it belongs to its own task.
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

  /** Returns the diff of one change, by default the newest; undefined if a version is missing. */
  async getDiff(path: string, id?: string): Promise<BackupDiff | undefined> {
    const changes = await this.historyOf(path)
    const change = id === undefined ? changes.at(-1) : changes.find((change) => change.id === id)
    return change && this.diffOver(change, change)
  }

  /** Returns the diff from before the first change to after the last one; undefined if a version is missing. */
  async getDiffOver(path: string, firstId: string, lastId: string): Promise<BackupDiff | undefined> {
    const changes = await this.historyOf(path)
    const [first, last] = [firstId, lastId].map((id) => changes.find((change) => change.id === id))
    return first && last && this.diffOver(first, last)
  }

  /** Whether the user or another program has changed a file since the first of a task's own changes of it. */
  async hasChangesOfOthers(path: string, own: ReadonlySet<string>): Promise<boolean> {
    const changes = await this.historyOf(path)
    const first = changes.findIndex(({ id }) => own.has(id))
    if (first < 0) return false
    for (const [at, change] of changes.entries()) {
      if (at < first) continue
      const isOwn = own.has(change.id) && change.after !== undefined
      if (!isOwn || !(await this.isUnchanged(change.path, change.after!, changes[at + 1]?.before)))
        return true
    }
    return false
  }

  /**
   * Returns the state of each file before the first and after the last of these changes, in the order of their ids. A
   * moved file has two paths.
   */
  async statesOver(ids: readonly string[]): Promise<Map<string, FileStates>> {
    await this.log.open()
    const states = new Map<string, FileStates>()
    const add = (path: string, before: Version | null, after: Version | null | undefined) =>
      states.set(path, { before: states.has(path) ? states.get(path)!.before : before, after })
    for (const id of ids) {
      const change = this.log.get(id)
      if (!change) continue
      const { path, before, after, movedFrom, former } = change
      if (movedFrom !== undefined) add(movedFrom, after ? { ...after, ...former } : null, null)
      add(path, before, after)
    }
    return states
  }

  /** Returns the state of each file before the first and after the last change by these tasks. */
  async statesOverTasks(taskIds: readonly string[]): Promise<Map<string, FileStates>> {
    await this.log.open()
    return this.statesOver(taskIds.length > 0 ? this.log.idsOf(taskIds) : [])
  }

  /** Returns the text of a recorded state: null if there was no file, undefined if it is unknown or isn't text. */
  async textOf(version: Version | null | undefined): Promise<string | null | undefined> {
    if (!version) return version
    const bytes = (version.size ?? 0) <= longestShown ? await this.bytesOf(version) : undefined
    const text = bytes && textOf(bytes)
    return text?.includes('\0') ? undefined : text
  }

  /** Returns the file with the content of a recorded state, if it was kept. */
  copyOf({ copy }: Version): string | undefined {
    return copy && this.log.copyPath(copy)
  }

  /** Returns the changes of a task that can be undone, oldest first. */
  async changesOf(taskId: string): Promise<Change[]> {
    await this.log.open()
    const recorded = this.log.idsOf([taskId]).map((id) => this.log.get(id)!) // an undo may remove them meanwhile
    const found: Change[] = []
    for (const change of recorded) {
      if ((await this.changesAt(change.path)).includes(change)) found.push(change)
    }
    return found
  }

  async latestChange(path: string): Promise<Change | undefined> {
    return (await this.historyOf(path)).at(-1)
  }

  /** Counts the changes by tasks that can be undone. */
  async getTaskBackupCount(path: string, taskId: string): Promise<BackupCounts> {
    const changes = (await this.historyOf(path)).filter((change) => change.taskId)
    const task = changes.filter((change) => change.taskId === taskId).length
    return { total: changes.length, task, history: changes.length - task }
  }

  /** Undoes changes for the user. With `mayReplace`, this includes lines that others have changed since. */
  async undo(
    changes: readonly { filePath: string; backupId: string }[],
    mayReplace = false,
  ): Promise<UndoOutcome> {
    for (const folder of new Set(changes.map(({ filePath }) => dirname(filePath)))) await this.adopt(folder)
    const ids = changes.map(({ backupId }) => backupId)
    const outcome = await undoChanges(this.log, ids, mayReplace)
    await this.log
      .addUndone([...outcome.undone, ...outcome.sides])
      .catch((error: unknown) => console.warn('[History] 记录撤销失败:', error)) // the files are already restored
    return outcome
  }

  /** Makes changes again that the user has undone. They can then be undone again. */
  async redo(ids: readonly string[]): Promise<UndoOutcome> {
    await this.log.open()
    const changes = this.log.undoneOf(ids)
    const folders = new Map<string, Change>()
    for (const { path, taskId } of changes)
      for (const folder of await this.newFolders(path, taskId)) folders.set(folder.path, folder)
    const outcome = await redoChanges(this.log, changes)
    await this.log.addAgain(outcome.undone)
    await this.log.add([...folders.values()])
    const isSettled = (id: string) => [...outcome.undone, ...outcome.left].some((change) => change.id === id)
    const unknown = ids.filter((id) => !isSettled(id)).map((id) => ({ id, error: '已经没有可恢复的记录' }))
    return { ...outcome, left: [...outcome.left, ...unknown] }
  }

  /** Returns the changes by tasks that the user has undone after this time. */
  async undoneSince(time: number): Promise<UndoneChange[]> {
    await this.log.open()
    return this.log.undoneSince(time)
  }

  /** Forgets deletions. Returns the names of the copies that are no longer needed. */
  async release(ids: readonly string[]): Promise<string[]> {
    await this.log.open()
    const changes = ids.flatMap((id) => this.log.get(id) ?? [])
    await this.log.drop(changes)
    const needed = new Set(this.log.copies())
    return changes.flatMap(({ before }) => before?.copy ?? []).filter((copy) => !needed.has(copy))
  }

  /** Undoes a change only if it is the newest one of the file. Returns whether it was undone. */
  async undoLatest(path: string, id: string): Promise<boolean> {
    if ((await this.historyOf(path)).at(-1)?.id !== id) return false
    return (await undoChanges(this.log, [id])).undone.length > 0
  }

  /** Returns the names of the copies that only restore a state in the middle of a task. */
  middleCopies(): string[] {
    return this.log.middleCopies()
  }

  /** Returns the files that have changes which can no longer be undone without these copies. */
  filesWith(copies: readonly string[]): string[] {
    return this.log.pathsWith(copies)
  }

  /** Forgets changes after 14 days. Returns the names of the copies that the other changes need. */
  async dropOld(): Promise<string[]> {
    await this.log.open()
    await this.log.dropOld()
    return this.log.copies()
  }

  /**
   * Returns the changes of a path. For a link, these are changes of the link itself or, if there are none, of its
   * target.
   */
  private async historyOf(path: string): Promise<Change[]> {
    const entry = entryPathOf(path)
    const changes = await this.changesAt(entry)
    const file = realPathOf(path)
    return changes.length > 0 || file === entry ? changes : this.changesAt(file)
  }

  /** Returns changes, oldest first. Skips backups whose write never happened because the program was killed. */
  private async changesAt(file: string): Promise<Change[]> {
    await this.adopt(dirname(file))
    const all = this.log.of(file).filter(({ isSide, isUndone }) => !isSide && !isUndone)
    const changes: Change[] = []
    for (const [at, change] of all.entries()) {
      const next = all[at + 1]
      const isDone =
        change.after !== undefined || !(await this.isUnchanged(file, change.before, next?.before))
      if (isDone) changes.push(change)
    }
    return changes
  }

  private async adopt(folder: string): Promise<void> {
    await this.log.open()
    await this.adoptions.run('', () => adoptFormerBackups(this.log, folder, this.stuckBackups))
  }

  /** Whether a file has the same content now, or in a later version, as in an earlier one. */
  private async isUnchanged(path: string, earlier: Version | null, later?: Version | null): Promise<boolean> {
    const now = later === undefined ? await bytesAt(path) : await this.bytesOf(later)
    const then = await this.bytesOf(earlier)
    return now && then ? now.equals(then) : now === then
  }

  /** Whether a save by the user continues the latest change instead of starting a new one. */
  private async isContinued({ taskId, time, path, after }: Change): Promise<boolean> {
    if (taskId || !after || Date.now() - time > USER_CHANGE_MS) return false
    const [now, then] = [await bytesAt(path), await this.bytesOf(after)]
    return now !== undefined && then !== undefined && now.equals(then)
  }

  /** Returns changes for the missing parent folders of a new file: they are created and undone together with it. */
  private async newFolders(file: string, taskId: string): Promise<Change[]> {
    const folders: Change[] = []
    for (const path of foldersUpFrom(dirname(file))) {
      if (await lstat(path).catch(ignoreMissing)) break
      folders.push({
        ...{ id: this.log.newId(), path, taskId, time: this.log.newTime() },
        ...{ before: null, after: { isFolder: true }, isSide: true },
      })
    }
    return folders
  }

  /** Records a file's state with a copy. Reuses the copy of the latest change if the file hasn't changed since. */
  private async versionAt(file: string, latest?: Change, isDeletion = false): Promise<Version | null> {
    const found = await lstat(file).catch(ignoreMissing)
    if (!found || found.isDirectory()) return null
    if (found.isSymbolicLink()) return { link: await readlink(file) }
    const { mode, size, mtimeMs: modified, ino: inode } = found
    const known = latest?.after
    const isSame = known?.copy && known.inode === inode && known.modified === modified && known.size === size
    const isKnown = isSame && (await this.log.isFlushed(known))
    // Snapshots don't copy files this large, so there is no copy to share.
    const isTaken = isDeletion && found.nlink === 1 && size > usualLimits.fileBytes
    const copy = isKnown ? known.copy : await (isTaken ? this.log.keepDeleted(file) : this.log.copy(file))
    return { copy, mode: mode & 0o7777, size, modified, inode }
  }

  /** Returns a version's content or a link's target; undefined if there was no file or its copy was deleted. */
  private async bytesOf(version: Version | null): Promise<Buffer | undefined> {
    if (version?.link !== undefined) return Buffer.from(version.link)
    return version ? this.log.readCopy(version) : undefined
  }

  /** Compares with the current file if the last write hasn't ended. */
  private async diffOver(first: Change, last: Change): Promise<BackupDiff | undefined> {
    const before = await this.bytesShown(first.before)
    const after =
      last.after === undefined
        ? await currentBytesShown(first.path).catch(() => undefined) // not readable
        : await this.bytesShown(last.after)
    if (before === undefined || after === undefined) return undefined
    return shownTexts(first.path, before ?? undefined, after ?? undefined)
  }

  /** Returns null if there was no file, and undefined if its copy was deleted. */
  private async bytesShown(version: Version | null): Promise<Buffer | null | undefined> {
    if (!version || version.isFolder) return null
    const isShown = version.link !== undefined || (version.copy && (version.size ?? 0) <= longestShown)
    return isShown ? this.bytesOf(version) : noText
  }
}

/** Whether a recorded change left the file in the state that was found after a command. */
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

const warn = (error: unknown) => console.warn('[History] 无法把副本写到磁盘:', error)

/** A NUL byte marks the content as binary. */
const noText = Buffer.from('\0')

/** Returns null if there is no file. */
async function currentBytesShown(path: string): Promise<Buffer | null> {
  const found = await lstat(path).catch(ignoreMissing)
  if (found?.isFile() && found.size > longestShown) return noText
  return (await bytesAt(path)) ?? null
}

/**
 * Returns the texts that the page compares. Office files are converted to text, unless they were created or deleted
 * or are too large.
 */
async function shownTexts(file: string, before?: Buffer, after?: Buffer): Promise<BackupDiff> {
  if (!isReadableDocument(file) || extname(file).toLowerCase() === '.pdf')
    return { original: before ? textOf(before) : '', modified: after ? textOf(after) : '' }
  if (!before || !after || [before, after].includes(noText)) return { original: '', modified: '' }
  // Formulas are compared, not their results, because a single change recalculates many cells.
  const read = (bytes: Buffer) =>
    readDocumentBytes(basename(file), new Uint8Array(bytes), 'formulas').catch(() => '')
  const [original, modified] = await Promise.all([read(before), read(after)])
  return { original, modified }
}

/** Returns a file's content or a link's target. */
async function bytesAt(path: string): Promise<Buffer | undefined> {
  const found = await lstat(path).catch(ignoreMissing)
  if (!found || found.isDirectory()) return undefined
  return found.isSymbolicLink() ? Buffer.from(await readlink(path)) : readFile(path)
}
