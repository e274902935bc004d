import { createHash } from 'node:crypto'
import { chmod, copyFile, lstat, mkdir, readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { isSubPath } from '../../base/files/paths'
import type { Kept } from '../snapshots/snapshot'

const MAX_BACKUPS = 100
const OWNER_ONLY = 0o600

/** What a file was before one write. */
export interface Backup {
  id: string
  /** Empty when the user changed the file. */
  taskId: string
  time: number
  existed: boolean
  mode?: number
  /** Where it pointed, when it was a link. */
  link?: string
}

interface Index {
  file: string
  backups: Backup[]
}

/** The backups of one file in one workspace: an index and, for each backup, the copies before and after the write. */
export class BackupHistory {
  private readonly folder: string

  constructor(
    private readonly workspace: string,
    private readonly file: string,
  ) {
    const name = createHash('sha256').update(file).digest('hex').slice(0, 32)
    this.folder = join(backupsFolder(workspace), name)
  }

  async list(): Promise<Backup[]> {
    const index = await readJson(join(this.folder, 'index.json'), isIndex)
    return index?.file === this.file ? index.backups : []
  }

  /** Copies the file as it is, or notes that there is none. Of a link, the link itself is kept. */
  async add(id: string, taskId: string): Promise<void> {
    await this.prepare()
    const backup: Backup = { id, taskId, time: 0, existed: false }
    const found = await lstat(this.file).catch(ignoreAbsent)
    if (found) {
      backup.existed = true
      backup.mode = found.mode & 0o7777
      if (found.isSymbolicLink()) backup.link = await readlink(this.file)
      else await copyPrivately(this.file, this.copy(id, 'before'))
    }
    await this.append(backup)
  }

  /** Notes a change that came about without a backup, by copies of what lay there before and after it. */
  async record(id: string, taskId: string, before: Kept | undefined, after: Kept | undefined): Promise<void> {
    await this.prepare()
    const backup: Backup = { id, taskId, time: 0, existed: before !== undefined }
    if (before && 'link' in before) backup.link = String(before.link)
    else if (before) {
      backup.mode = before.mode
      await copyPrivately(before.copy, this.copy(id, 'before'))
    }
    if (after && 'link' in after) await writeFile(this.copy(id, 'after'), after.link, { mode: OWNER_ONLY })
    else if (after) await copyPrivately(after.copy, this.copy(id, 'after'))
    await this.append(backup)
  }

  /** Copies the file as the write left it. */
  async saveAfter(id: string): Promise<void> {
    await copyPrivately(this.file, this.copy(id, 'after')).catch(ignoreAbsent) // deleted
  }

  /** What the file held before the write; undefined when there was none. Of a link, where it pointed. */
  async contentBefore({ id, existed, link }: Backup): Promise<Buffer | undefined> {
    if (!existed) return undefined
    return link === undefined ? readFile(this.copy(id, 'before')) : Buffer.from(link)
  }

  /** What the write left; undefined when it deleted the file, or was cut short. */
  contentAfter({ id }: Backup): Promise<Buffer | undefined> {
    return readFile(this.copy(id, 'after')).catch(ignoreAbsent)
  }

  /** The same as a copy that lies here. */
  async copyAfter(backup: Backup): Promise<Kept | undefined> {
    const isKept = await this.hasAfter(backup)
    return isKept ? { copy: this.copy(backup.id, 'after'), mode: backup.mode ?? 0o644 } : undefined
  }

  async hasAfter({ id }: Backup): Promise<boolean> {
    return (await lstat(this.copy(id, 'after')).catch(ignoreAbsent)) !== undefined
  }

  /** Keeps a text that an undo replaces, under a name that its programs know. Answers where it lies. */
  async keep(id: string, content: Buffer): Promise<string> {
    const place = join(this.folder, `${id}.undone${extname(this.file)}`)
    await writeFile(place, content, { mode: OWNER_ONLY })
    return place
  }

  async drop(ids: ReadonlySet<string>): Promise<void> {
    const backups = await this.list()
    await this.write(backups.filter((backup) => !ids.has(backup.id)))
    await this.removeCopies(backups.filter((backup) => ids.has(backup.id)))
  }

  private copy(id: string, moment: 'before' | 'after'): string {
    return join(this.folder, `${id}.${moment}`)
  }

  /** Makes room for copies that only their owner may read: they may hold keys. */
  private async prepare(): Promise<void> {
    const all = backupsFolder(this.workspace)
    if (!isSubPath(this.workspace, all)) throw new Error(`备份目录是指向工作区之外的链接：${all}`)
    await mkdir(dirname(all), { recursive: true })
    await mkdir(this.folder, { recursive: true, mode: 0o700 })
    await writeFile(join(all, '.gitignore'), '*\n', { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
  }

  private async append(backup: Backup): Promise<void> {
    const backups = await this.list()
    // The newest one counts as such, also when the clock was set back.
    const time = Math.max(Date.now(), (backups.at(-1)?.time ?? 0) + 1)
    backups.push({ ...backup, time })
    const outdated = backups.splice(0, Math.max(0, backups.length - MAX_BACKUPS))
    await this.write(backups)
    await this.removeCopies(outdated)
  }

  private write(backups: Backup[]): Promise<void> {
    return writeJson(join(this.folder, 'index.json'), { file: this.file, backups } satisfies Index, {
      mode: OWNER_ONLY,
    })
  }

  private async removeCopies(backups: Backup[]): Promise<void> {
    for (const { id } of backups)
      for (const moment of ['before', 'after'] as const) await rm(this.copy(id, moment), { force: true })
  }
}

async function copyPrivately(from: string, to: string): Promise<void> {
  await copyFile(from, to)
  await chmod(to, OWNER_ONLY)
}

export function backupsFolder(workspace: string): string {
  return join(workspace, '.rezazevar', 'backups')
}

/** Ids become parts of paths, and a project may come from anywhere. */
function isIndex(value: unknown): value is Index {
  const index = value as Partial<Index> | null
  return (
    typeof index?.file === 'string' &&
    Array.isArray(index.backups) &&
    index.backups.every((backup) => /^[\w-]+$/.test(backup?.id) && typeof backup.time === 'number')
  )
}
