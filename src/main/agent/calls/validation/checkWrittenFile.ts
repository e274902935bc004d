import { basename } from 'node:path'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import { type Fault, findEditFaults, findFaults } from './findFaults'

export interface WrittenFile {
  path: string
  /** The last write of the batch. */
  backupId: string
  /** A part was changed; else the whole file was written anew. */
  isEdit: boolean
}

interface Verdict {
  /** For the model. */
  error: string
  /** For the user. */
  notice: string
  rolledBack: boolean
}

/**
 * Whether a file can be what it is meant to be; nothing when it can. Only what the write has brought in counts. An
 * edit that breaks a file is taken back; a file that was written whole stays, for the model to go on from.
 */
export async function checkWrittenFile({
  path,
  backupId,
  isEdit,
}: WrittenFile): Promise<Verdict | undefined> {
  const backups = getBackupService()
  const change = await backups.getDiff(path, backupId)
  if (!change) return undefined
  const find = isEdit ? findEditFaults : findFaults
  const found = await find(path, change.modified)
  if (found.length === 0) return undefined
  const before = change.original ? await find(path, change.original) : []
  const faults = found.filter(({ kind }) => !before.some((fault) => fault.kind === kind))
  if (faults.length === 0) return undefined
  const issues = faults.map(({ text }) => text)
  const name = basename(path)
  if (!isEdit && !faults.some(isLoss))
    return { error: keptText(issues), notice: `⚠️ 写后校验失败，已标记失败：${name}`, rolledBack: false }
  const rolledBack = (await backups.undoLatest(path, backupId).catch(() => undefined)) !== undefined
  const ending = rolledBack ? '已自动回滚' : '已标记失败（回滚不可用）'
  return { error: undoneText(issues, rolledBack), notice: `🛑 写后校验失败，${ending}：${name}`, rolledBack }
}

const isLoss = ({ kind }: Fault) => kind === 'encoding'

const keptText = (issues: string[]) =>
  `文件已创建但内容存在以下问题：${issues.join('；')}。请重新调用 file-write 写入完整正确的代码，不要使用占位符。`

const undoneText = (issues: string[], isUndone: boolean) =>
  [
    isUndone
      ? '写入后校验未通过，已自动回滚到写入前内容（本次改动未生效）。'
      : '写入后校验未通过，已保留文件（回滚不可用，请手动检查）。',
    ...issues,
    '请修正后重试：局部修改优先用 replace-in-file，并避免逐字复现大段原文。',
  ].join('\n')
