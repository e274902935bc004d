import { undoLimitMs } from '../../../shared/agent/undoLimitMs'

/** Smaller copies are not mentioned. */
const smallestMentioned = 10_000_000

/** Tells a model that deletes files to free space how much the copies for undo still take; undefined for little. */
export function keptCopiesNote(bytes: number): string | undefined {
  if (bytes < smallestMentioned) return undefined
  const until = new Date(Date.now() + undoLimitMs).toLocaleDateString('zh-CN')
  const size = `${Math.round(bytes / 1_000_000)} MB`
  return `删除的内容还留有 ${size} 副本供撤销，占用磁盘到 ${until}；用户点这一步下面的“彻底删除”可以立即腾出空间。`
}
