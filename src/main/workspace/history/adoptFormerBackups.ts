import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { entriesIn, ignoreMissing, isFolder } from '../../base/files/fileEntry'
import { readJson } from '../../base/files/jsonFile'
import { foldersUpFrom, isSubPath } from '../../base/files/paths'
import type { Change, ChangeLog, Version } from './ChangeLog'

/** An entry in the backup index that earlier program versions kept in the workspace. */
interface FormerBackup {
  id: string
  taskId: string
  time: number
  existed: boolean
  mode?: number
  link?: string
}

interface FormerIndex {
  file: string
  backups: FormerBackup[]
}

/**
 * Imports the backups that earlier program versions kept in a folder and those above it, so that those changes can
 * still be undone. Folders that can't be imported are added to `stuck` and left unchanged: no write may fail because of
 * them.
 */
export async function adoptFormerBackups(log: ChangeLog, start: string, stuck: Set<string>): Promise<void> {
  for (const folder of foldersUpFrom(start)) {
    const former = join(folder, '.rezazevar', 'backups')
    if (stuck.has(former) || !isFolder(former) || !isSubPath(folder, former)) continue
    await adopt(log, former).catch((error: unknown) => {
      stuck.add(former)
      console.warn('[History] 无法接管以前的备份:', error)
    })
  }
}

async function adopt(log: ChangeLog, former: string): Promise<void> {
  for (const { name } of entriesIn(former).filter((entry) => entry.isDirectory())) {
    const folder = join(former, name)
    const index = await readJson(join(folder, 'index.json'), isIndex)
    if (!index || !isSubPath(dirname(dirname(former)), index.file)) continue // a downloaded project may name any file
    const changes: Change[] = []
    for (const { id, taskId, time, existed, mode, link } of index.backups) {
      if (log.get(id)) continue
      const copyOf = async (moment: string): Promise<Version | undefined> => {
        const path = join(folder, `${id}.${moment}`)
        const found = await lstat(path).catch(ignoreMissing)
        return found?.isFile() ? { copy: await log.copy(path), size: found.size, mode } : undefined
      }
      const before = existed ? (link === undefined ? await copyOf('before') : { link }) : null
      if (before === undefined) continue // the copy is missing
      const after = await copyOf('after')
      const change = { id, path: index.file, taskId, time, adopted: Date.now(), before }
      changes.push({ ...change, ...(after && { after }) })
    }
    await log.add(changes)
    for (const kept of await readdir(folder).catch(() => []))
      if (kept.includes('.undone')) await log.keepReplaced(join(folder, kept))
    await rm(folder, { recursive: true })
  }
  if (entriesIn(former).some((entry) => entry.isDirectory())) return // keep what couldn't be read
  await rm(former, { recursive: true, force: true })
  await rmdir(dirname(former)).catch(() => {}) // the folder may contain other files of the program
}

/** Checks the ids, because they become parts of paths and a project may come from anywhere. */
function isIndex(value: unknown): value is FormerIndex {
  const index = value as Partial<FormerIndex> | null
  return (
    typeof index?.file === 'string' &&
    Array.isArray(index.backups) &&
    index.backups.every((backup) => /^[\w-]+$/.test(backup?.id) && typeof backup.time === 'number')
  )
}
