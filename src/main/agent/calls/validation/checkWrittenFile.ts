import { basename } from 'node:path'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import { findFileErrors } from './findFileErrors'

export interface WrittenFile {
  path: string
  /** The backup of the write. */
  backupId: string
  /** Whether only a part of the file was changed. */
  isEdit: boolean
}

interface Verdict {
  /** The message for the model. */
  error: string
  /** The message for the user. */
  notice: string
  rolledBack: boolean
}

/**
 * Checks a written file for new errors. Returns undefined if there are none. An edit that breaks a file is undone; a
 * file that was written as a whole is kept, so that the model can correct it.
 */
export async function checkWrittenFile({
  path,
  backupId,
  isEdit,
}: WrittenFile): Promise<Verdict | undefined> {
  const backups = getBackupService()
  const change = await backups.getDiff(path, backupId)
  const found = change ? await findFileErrors(path, change.modified) : []
  if (!change || found.length === 0) return undefined
  const before = change.original ? await findFileErrors(path, change.original) : []
  const newErrors = found.filter(({ kind }) => !before.some((fault) => fault.kind === kind))
  if (newErrors.length === 0) return undefined
  const issues = newErrors.map(({ text }) => text).join('；')
  const name = basename(path)
  if (!isEdit)
    return {
      error: `文件已写入，但结构不完整：${issues}。请改正。`,
      notice: `⚠️ ${name} 写入后还有语法错误`,
      rolledBack: false,
    }
  const rolledBack = (await backups.undoLatest(path, backupId).catch(() => undefined)) !== undefined
  return {
    error: `${rolledBack ? '这次修改会破坏文件的结构，已自动回滚' : '这次修改破坏了文件的结构，而且无法回滚'}：${issues}。请改正后重试。`,
    notice: `🛑 对 ${name} 的修改有语法错误，${rolledBack ? '已撤销' : '而且没能撤销'}`,
    rolledBack,
  }
}
