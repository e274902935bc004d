import { createHash } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { isSubPath } from '../../base/files/paths'

const MAX_BACKUPS = 100

/** What a file was before one write. */
export interface Backup {
  id: string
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

  /** Makes room for copies that only their owner may read: they may hold keys. */
  async prepare(): Promise<void> {
    const all = backupsFolder(this.workspace)
    if (!isSubPath(this.workspace, all)) throw new Error(`备份目录是指向工作区之外的链接：${all}`)
    await mkdir(dirname(all), { recursive: true })
    await mkdir(this.folder, { recursive: true, mode: 0o700 })
    await writeFile(join(all, '.gitignore'), '*\n', { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
  }

  async add(backup: Backup): Promise<void> {
    const backups = await this.list()
    // The newest one counts as such, also when the clock was set back.
    const time = Math.max(backup.time, (backups.at(-1)?.time ?? 0) + 1)
    backups.push({ ...backup, time })
    const outdated = backups.splice(0, Math.max(0, backups.length - MAX_BACKUPS))
    await this.write(backups)
    await this.removeCopies(outdated)
  }

  async drop(ids: ReadonlySet<string>): Promise<void> {
    const backups = await this.list()
    await this.write(backups.filter((backup) => !ids.has(backup.id)))
    await this.removeCopies(backups.filter((backup) => ids.has(backup.id)))
  }

  copy(id: string, moment: 'before' | 'after' | 'undone'): string {
    return join(this.folder, `${id}.${moment}`)
  }

  private write(backups: Backup[]): Promise<void> {
    return writeJson(join(this.folder, 'index.json'), { file: this.file, backups } satisfies Index, {
      mode: 0o600,
    })
  }

  private async removeCopies(backups: Backup[]): Promise<void> {
    for (const { id } of backups)
      for (const moment of ['before', 'after'] as const) await rm(this.copy(id, moment), { force: true })
  }
}

function backupsFolder(workspace: string): string {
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
