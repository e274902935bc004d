import { randomBytes } from 'node:crypto'
import { chmod, lstat, readFile, readlink } from 'node:fs/promises'
import { basename, dirname, extname } from 'node:path'
import type { BackupDiff } from '../../../shared/agent/work'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { readDocumentBytes } from '../../base/documents/readDocument'
import { ignoreAbsent, isFolder } from '../../base/files/fileEntry'
import { entryPathOf, realPathOf } from '../../base/files/paths'
import { fileQueue } from './fileQueue'
import { readBytes } from '../files/readText'
import { textOf } from '../files/textFormat'
import type { Kept } from '../snapshots/snapshot'
import { type Backup, BackupHistory, backupsFolder } from './BackupHistory'
import { type Change, isSame, putBack, stateBefore, withoutChanges } from './withoutChanges'

/** What the user saves within this time is one change: a hundred savings must not push out those of tasks. */
const USER_CHANGE_MS = 600_000

/** The texts of a file before and after an undo. */
export interface Undone {
  original: string
  restored: string
  /** Where the replaced text lies now, when others had a part in it. */
  kept?: string
}

/** How many changes of tasks a file has gone through: of the current one, and of earlier ones. */
interface BackupCounts {
  total: number
  task: number
  history: number
}

/** What a command has done to one file; nothing before it, or after it, where there was none. */
interface ForeignChange {
  /** The entry itself, links on the way to it followed. */
  path: string
  before?: Kept
  after?: Kept
  taskId: string
  workspace: string
  /** When the command began. */
  begun: number
}

/** What was kept before each write of a file, the oldest first. */
interface FileHistory {
  file: string
  all: Change[]
}

/** Undoing would also take back what others have changed since at the same place: the user decides. */
export class ChangedSinceError extends Error {
  override readonly name = 'ChangedSinceError'
}

let service: FileBackupService | undefined

/** Called once at start-up, with the default workspace. */
export function initFileBackupService(workspaceRoot: string): void {
  service = new FileBackupService(workspaceRoot)
}

export function getBackupService(): FileBackupService {
  if (!service)
    throw new Error('FileBackupService not initialized. Call initFileBackupService(workspaceRoot) first.')
  return service
}

/** Whether a file was there before its latest change. */
export const wasThereBefore = async (path: string): Promise<boolean> =>
  (await service?.latestChange(path))?.existed ?? false

/** Keeps what each write replaced, so that it can be undone, also after a restart. */
export class FileBackupService {
  private taskId = ''
  /** Workspaces whose backups may be of files outside them. */
  private readonly workspaces: Set<string>

  constructor(private readonly workspaceRoot: string) {
    this.workspaces = new Set([realPathOf(workspaceRoot)])
  }

  /** The task of backups and counts that name none themselves. */
  setTask(taskId: string): void {
    this.taskId = taskId
  }

  /** To be called before a write. Without a task it is the user's. */
  async backup(path: string, taskId = this.taskId, workspace = this.workspaceRoot): Promise<string> {
    const file = entryPathOf(path)
    const folder = realPathOf(workspace)
    this.workspaces.add(folder)
    const history = new BackupHistory(folder, file)
    const continued = taskId ? undefined : await continuedChange(history, file)
    if (continued) return continued
    const id = newId()
    await history.add(id, taskId)
    return id
  }

  /**
   * Takes in what a command has done to a file. What others have written there since the command began is not its
   * doing. Answers nothing when no change of its own is left.
   */
  record({ path, before, after, taskId, workspace, begun }: ForeignChange): Promise<string | undefined> {
    const folder = realPathOf(workspace)
    this.workspaces.add(folder)
    return fileQueue.run(path, async () => {
      const others = (await this.backupsOf(path)).findLast(({ backup }) => backup.time >= begun)
      const found = others ? await others.history.copyAfter(others.backup) : before
      if (isSame(await contentOf(found), await contentOf(after)) && !isClosedBy(found, after))
        return undefined
      const id = newId()
      await new BackupHistory(folder, path).record(id, taskId, found, after)
      return id
    })
  }

  /** Copies the file as the write left it. */
  async saveAfter(path: string, id: string): Promise<void> {
    const change = await this.changeOf(entryPathOf(path), id)
    await change?.history.saveAfter(id)
  }

  /** Forgets the backup of a write that failed, if that left the file as it was. */
  async discard(path: string, id: string): Promise<void> {
    const file = entryPathOf(path)
    const change = await this.changeOf(file, id)
    if (change && isSame(await change.history.contentBefore(change.backup), await readBytes(file)))
      await drop([change])
  }

  /** What one write changed, the newest when no id is given; nothing when that can't be told. */
  async getDiff(path: string, id?: string): Promise<BackupDiff | undefined> {
    try {
      const found = await this.historyOf(path)
      const change =
        id === undefined ? (await changesOf(found)).at(-1) : found.all.find(({ backup }) => backup.id === id)
      if (!change) return undefined
      const { history, backup } = change
      const after = (await history.contentAfter(backup)) ?? (await readBytes(found.file))
      return await shownTexts(found.file, await history.contentBefore(backup), after)
    } catch {
      return undefined // copies that were cleared away
    }
  }

  /** What a task has made of a file until now, and whether there was none before; nothing when that can't be told. */
  async getTaskDiff(
    path: string,
    taskId: string,
  ): Promise<(BackupDiff & { isNewFile: boolean }) | undefined> {
    try {
      const found = await this.historyOf(path)
      const first = (await changesOf(found)).find(({ backup }) => backup.taskId === taskId)
      if (!first) return undefined
      const before = await first.history.contentBefore(first.backup)
      const texts = await shownTexts(found.file, before, await readBytes(found.file))
      return { ...texts, isNewFile: !first.backup.existed }
    } catch {
      return undefined // copies that were cleared away
    }
  }

  /** What a task has made of a file by one change up to another; nothing when that can't be told. */
  async getDiffOver(path: string, firstId: string, lastId: string): Promise<BackupDiff | undefined> {
    try {
      const changes = fromChange(await changesOf(await this.historyOf(path)), firstId)
      const [first] = changes
      const last = changes.find(({ backup }) => backup.id === lastId)
      if (!first || !last) return undefined
      const before = await first.history.contentBefore(first.backup)
      return await shownTexts(path, before, await last.history.contentAfter(last.backup))
    } catch {
      return undefined // copies that were cleared away
    }
  }

  async latestChange(path: string): Promise<Backup | undefined> {
    return (await this.historyOf(path)).all.at(-1)?.backup
  }

  /** How many changes of tasks can be undone. */
  async getTaskBackupCount(path: string, taskId = this.taskId): Promise<BackupCounts> {
    const changes = (await changesOf(await this.historyOf(path))).filter(({ backup }) => backup.taskId)
    const task = changes.filter(({ backup }) => backup.taskId === taskId).length
    return { total: changes.length, task, history: changes.length - task }
  }

  /**
   * Takes back the newest change of a task; with an id, that one and only while nothing newer is there.
   * Answers nothing when there is nothing to undo.
   */
  undoLatest(path: string, expectedId?: string, evenIfChanged = false): Promise<Undone | undefined> {
    const choose = (changes: Change[]) => {
      const latest = expectedId ? changes.at(-1) : changes.findLast(({ backup }) => backup.taskId)
      return latest && (!expectedId || latest.backup.id === expectedId) ? [latest] : []
    }
    return this.undo(path, choose, evenIfChanged)
  }

  /** Takes back that change, and what its task changed in the file after it. */
  undoTo(path: string, id: string, evenIfChanged = false): Promise<Undone | undefined> {
    return this.undo(path, (changes) => fromChange(changes, id), evenIfChanged)
  }

  private async undo(
    path: string,
    choose: (changes: Change[]) => Change[],
    evenIfChanged: boolean,
  ): Promise<Undone | undefined> {
    const { file } = await this.historyOf(path)
    return fileQueue.run(file, async () => {
      const undone = choose(await changesOf({ file, all: await this.backupsOf(file) }))
      const [first] = undone
      if (!first) return undefined
      const current = await contentAt(file)
      let restored = await withoutChanges(undone, current)
      let kept: string | undefined
      if (!restored) {
        if (!evenIfChanged) throw new ChangedSinceError('文件在这次修改之后又有改动，无法只撤销这次修改')
        restored = await stateBefore(first)
        kept = current && (await first.history.keep(first.backup.id, current))
      }
      await putBack(file, restored)
      await drop(undone)
      const { original, modified } = await shownTexts(file, current, restored.content)
      return { original, restored: modified, ...(kept && { kept }) }
    })
  }

  /** A link has a history of its own where it was itself what changed. */
  private async historyOf(path: string): Promise<FileHistory> {
    const entry = entryPathOf(path)
    const all = await this.backupsOf(entry)
    const file = realPathOf(path)
    if (all.length > 0 || file === entry) return { file: entry, all }
    return { file, all: await this.backupsOf(file) }
  }

  private async changeOf(file: string, id: string): Promise<Change | undefined> {
    return (await this.backupsOf(file)).find(({ backup }) => backup.id === id)
  }

  /** Backups lie in the workspace of the task that made them: above the file, or one used before. */
  private async backupsOf(file: string): Promise<Change[]> {
    const folders = new Set([...foldersAbove(file), ...this.workspaces])
    const workspaces = [...folders].filter((folder) => isFolder(backupsFolder(folder)))
    const found = await Promise.all(
      workspaces.map(async (workspace) => {
        const history = new BackupHistory(workspace, file)
        return (await history.list()).map((backup) => ({ history, backup }))
      }),
    )
    return found.flat().sort((a, b) => a.backup.time - b.backup.time)
  }
}

/** Oldest first. A backup whose write never came, since the program was killed before it, is no change. */
async function changesOf({ file, all }: FileHistory): Promise<Change[]> {
  const changes: Change[] = []
  for (const [index, change] of all.entries()) {
    const { history, backup } = change
    const next = all[index + 1]
    if (
      (await history.hasAfter(backup)) ||
      !isSame(
        await history.contentBefore(backup),
        next ? await next.history.contentBefore(next.backup) : await contentAt(file),
      )
    )
      changes.push(change)
  }
  return changes
}

/** A change, and those that the same task made after it. */
function fromChange(changes: Change[], id: string): Change[] {
  const from = changes.findIndex(({ backup }) => backup.id === id)
  if (from < 0) return []
  return changes.slice(from).filter(({ backup }) => backup.taskId === changes[from]!.backup.taskId)
}

function newId(): string {
  return `${Date.now()}-${randomBytes(4).toString('hex')}`
}

/** The user's latest change, when a saving only goes on with it. */
async function continuedChange(history: BackupHistory, file: string): Promise<string | undefined> {
  const latest = (await history.list()).at(-1)
  if (!latest || latest.taskId || Date.now() - latest.time > USER_CHANGE_MS) return undefined
  const after = await history.contentAfter(latest)
  return after && isSame(after, await readBytes(file)) ? latest.id : undefined
}

/** What a file holds, or where a link points. */
async function contentAt(path: string): Promise<Buffer | undefined> {
  const found = await lstat(path).catch(ignoreAbsent)
  if (found?.isSymbolicLink()) return Buffer.from(await readlink(path))
  return found?.isDirectory() ? undefined : readAsOwner(path)
}

/** Also a file whose rights were taken away, which then gets none back. */
async function readAsOwner(path: string): Promise<Buffer | undefined> {
  try {
    return await readBytes(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EACCES') throw error
    const { mode } = await lstat(path)
    await chmod(path, mode | 0o400)
    return await readBytes(path).finally(() => chmod(path, mode))
  }
}

/** Whoever may not read or write a file any more has lost it, though it holds what it held. */
function isClosedBy(before: Kept | undefined, after: Kept | undefined): boolean {
  if (!before || !after || 'link' in before || 'link' in after) return false
  return (before.mode & ~after.mode & 0o600) !== 0
}

async function contentOf(kept: Kept | undefined): Promise<Buffer | undefined> {
  if (!kept) return undefined
  return 'link' in kept ? Buffer.from(kept.link) : readFile(kept.copy)
}

async function drop(changes: Change[]): Promise<void> {
  const ids = new Set(changes.map(({ backup }) => backup.id))
  for (const history of new Set(changes.map((change) => change.history))) await history.drop(ids)
}

/** What the page compares: of an office file its words. One that came or went is not read. */
async function shownTexts(file: string, before?: Buffer, after?: Buffer): Promise<BackupDiff> {
  if (!isReadableDocument(file) || extname(file).toLowerCase() === '.pdf')
    return { original: before ? textOf(before) : '', modified: after ? textOf(after) : '' }
  if (!before || !after) return { original: '', modified: '' }
  const read = (bytes: Buffer) => readDocumentBytes(basename(file), new Uint8Array(bytes)).catch(() => '')
  const [original, modified] = await Promise.all([read(before), read(after)])
  return { original, modified }
}

function foldersAbove(file: string): string[] {
  const folders: string[] = []
  for (let folder = dirname(file); !folders.includes(folder); folder = dirname(folder)) folders.push(folder)
  return folders
}
