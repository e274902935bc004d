import { lstat, unlink } from 'node:fs/promises'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { entryPathOf, realPathOf } from '../../base/files/paths'
import { fileQueue } from '../../base/processes/KeyedQueue'
import { writeWhole } from '../../base/files/writeWhole'
import type { ToolContext, ToolResultRecord } from '../registry/types'
import { getBackupService, type FileBackupService } from '../../workspace/history/FileBackupService'
import { readForChange } from '../../workspace/files/textFile'

interface FileChange {
  after: Buffer
  /** What the tool answers beside path and backup. Short: neither the model nor the page gets much of it. */
  answer?: Record<string, unknown>
}

/** The one road of every write. `change` sees the file as it is now (nothing when there is none) and may refuse. */
export function changeFile(
  path: string,
  context: ToolContext,
  change: (before: Buffer | undefined) => FileChange | Promise<FileChange>,
): Promise<ToolResultRecord> {
  const file = realPathOf(path)
  return fileQueue.run(file, async () => {
    const { after, answer } = await change(await readForChange(file))
    const backupId = await withBackup(file, context, () => writeWhole(file, after))
    return { success: true, path, _backupId: backupId, ...answer }
  })
}

/** Deletes one file, or a link and not what it points to. */
export function deleteFile(path: string, context: ToolContext): Promise<ToolResultRecord> {
  const file = entryPathOf(path)
  return fileQueue.run(file, async () => {
    const found = await lstat(file).catch(ignoreAbsent)
    if (!found) throw new Error(`文件不存在：${path}`)
    if (found.isDirectory()) throw new Error(`file-delete 只删除文件，${path} 是目录`)
    if (!found.isFile() && !found.isSymbolicLink()) throw new Error(`不是普通文件：${path}`)
    const backupId = await withBackup(file, context, () => unlink(file))
    return { success: true, path, _backupId: backupId, deleted: true }
  })
}

/** Without its backup a write doesn't happen; only where no backup service runs is it left out. */
async function withBackup(
  file: string,
  context: ToolContext,
  write: () => Promise<void>,
): Promise<string | undefined> {
  const backups = runningBackupService()
  const id = await backups?.backup(file, context.taskId, context.workspacePath || undefined)
  try {
    if (context.signal?.aborted) throw new Error('任务已停止，文件未改动')
    await write()
  } catch (error) {
    if (id) await backups!.discard(file, id)
    throw error
  }
  // The undo works without this copy too; it then keeps the text that it replaces.
  if (id)
    await backups!
      .saveAfter(file, id)
      .catch((error) => console.warn('[FileBackup] 无法保存写入后的副本', error))
  return id
}

function runningBackupService(): FileBackupService | undefined {
  try {
    return getBackupService()
  } catch {
    return undefined
  }
}
