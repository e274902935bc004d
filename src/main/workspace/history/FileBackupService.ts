import { randomBytes } from 'node:crypto'
import { chmod, copyFile, lstat, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { BackupCounts, BackupDiff } from '../../../shared/tools'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { entryPathOf, realPathOf } from '../../base/files/paths'
import { fileQueue } from '../../base/processes/KeyedQueue'
import { writeWhole } from '../../base/files/writeWhole'
import { BackupHistory, type Backup } from './backupHistory'
import { readBytes } from '../files/textFile'

/** The texts of a file before and after an undo. */
export interface Undone {
  original: string
  restored: string
}

interface Place {
  history: BackupHistory
  backup: Backup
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

/** Keeps what each write of a tool replaced, so that it can be undone, also after a restart. */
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

  /** Copies the file as it is, or notes that there is none. Of a link, the link itself is kept. */
  async backup(path: string, taskId = this.taskId, workspace = this.workspaceRoot): Promise<string> {
    const file = entryPathOf(path)
    const folder = realPathOf(workspace)
    this.workspaces.add(folder)
    const history = new BackupHistory(folder, file)
    const time = Date.now()
    const backup: Backup = { id: `${time}-${randomBytes(4).toString('hex')}`, taskId, time, existed: false }
    await history.prepare()
    const found = await lstat(file).catch(ignoreAbsent)
    if (found) {
      backup.existed = true
      backup.mode = found.mode & 0o7777
      if (found.isSymbolicLink()) backup.link = await readlink(file)
      else await copyPrivately(file, history.copy(backup.id, 'before'))
    }
    await history.add(backup)
    return backup.id
  }

  /** Copies the file as the write left it. */
  async saveAfter(path: string, id: string): Promise<void> {
    const file = entryPathOf(path)
    const place = (await this.placesOf(file)).find(({ backup }) => backup.id === id)
    if (place) await copyPrivately(file, place.history.copy(id, 'after')).catch(ignoreAbsent) // deleted
  }

  /** Forgets the backup of a write that failed, if that left the file as it was. */
  async discard(path: string, id: string): Promise<void> {
    const file = entryPathOf(path)
    const place = (await this.placesOf(file)).find(({ backup }) => backup.id === id)
    if (!place) return
    const [before, now] = [await contentBefore(place), await readBytes(file)]
    if (before && now ? before.equals(now) : before === now) await drop([place])
  }

  /** What one write changed, the newest when no id is given; nothing when that can't be told. */
  async getDiff(path: string, id?: string): Promise<BackupDiff | undefined> {
    try {
      const file = realPathOf(path)
      const places = await this.placesOf(file)
      const place = id === undefined ? places.at(-1) : places.find(({ backup }) => backup.id === id)
      if (!place) return undefined
      const after = await readBytes(place.history.copy(place.backup.id, 'after'))
      return {
        original: textOf(await contentBefore(place)),
        modified: textOf(after ?? (await readBytes(file))),
      }
    } catch {
      return undefined // copies that were cleared away
    }
  }

  async getTaskBackupCount(path: string, taskId = this.taskId): Promise<BackupCounts> {
    const places = await this.placesOf(realPathOf(path))
    const task = places.filter(({ backup }) => backup.taskId === taskId).length
    return { total: places.length, task, history: places.length - task }
  }

  /** With an id it does nothing unless that backup is still the newest. Answers nothing when nothing was undone. */
  undoLatest(path: string, expectedId?: string): Promise<Undone | undefined> {
    return this.undo(path, (places) => {
      const latest = places.at(-1)
      return latest && (expectedId === undefined || latest.backup.id === expectedId) ? [latest] : []
    })
  }

  /** Brings back what the file was before that backup's write; newer backups go with it. */
  undoTo(path: string, id: string): Promise<Undone | undefined> {
    return this.undo(path, (places) => {
      const at = places.findIndex(({ backup }) => backup.id === id)
      return at < 0 ? [] : places.slice(at)
    })
  }

  private undo(path: string, choose: (places: Place[]) => Place[]): Promise<Undone | undefined> {
    const file = realPathOf(path)
    return fileQueue.run(file, async () => {
      try {
        const undone = choose(await this.placesOf(file))
        if (undone.length === 0) return undefined
        const current = await readBytes(file)
        await keepForeignText(undone.at(-1)!, current)
        const restored = await putBack(file, undone[0]!)
        await drop(undone)
        return { original: textOf(current), restored: textOf(restored) }
      } catch (error) {
        console.warn(`[FileBackup] 撤销失败：${file}`, error)
        return undefined
      }
    })
  }

  /** Oldest first. Backups lie in the workspace of the task that made them: above the file, or one used before. */
  private async placesOf(file: string): Promise<Place[]> {
    const places: Place[] = []
    for (const workspace of new Set([...foldersAbove(file), ...this.workspaces])) {
      const history = new BackupHistory(workspace, file)
      for (const backup of await history.list()) places.push({ history, backup })
    }
    return places.sort((a, b) => a.backup.time - b.backup.time)
  }
}

/** When someone else changed the file after the write, that text is kept beside the copies. */
async function keepForeignText({ history, backup }: Place, current: Buffer | undefined): Promise<void> {
  if (!current) return
  const after = await readBytes(history.copy(backup.id, 'after'))
  if (!after?.equals(current)) await writeFile(history.copy(backup.id, 'undone'), current, { mode: 0o600 })
}

async function putBack(file: string, place: Place): Promise<Buffer | undefined> {
  const { existed, link, mode } = place.backup
  const content = await contentBefore(place)
  if (content && link === undefined) await writeWhole(file, content, mode)
  else await rm(file, { force: true })
  if (existed && link !== undefined) await symlink(link, file)
  return content
}

async function contentBefore({ history, backup }: Place): Promise<Buffer | undefined> {
  if (!backup.existed) return undefined
  return backup.link === undefined ? readFile(history.copy(backup.id, 'before')) : Buffer.from(backup.link)
}

async function drop(places: Place[]): Promise<void> {
  const ids = new Set(places.map(({ backup }) => backup.id))
  for (const history of new Set(places.map((place) => place.history))) await history.drop(ids)
}

async function copyPrivately(from: string, to: string): Promise<void> {
  await copyFile(from, to)
  await chmod(to, 0o600)
}

function textOf(bytes: Buffer | undefined): string {
  return bytes?.toString('utf8') ?? ''
}

function foldersAbove(file: string): string[] {
  const folders: string[] = []
  for (let folder = dirname(file); !folders.includes(folder); folder = dirname(folder)) folders.push(folder)
  return folders
}
