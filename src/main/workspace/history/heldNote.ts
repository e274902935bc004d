import { longestKept } from '../snapshots/limits'

/** Less is not worth a word. */
const leastTold = 10_000_000

/** What a model is told that deletes files to make room; undefined where little is held. */
export function heldNote(bytes: number): string | undefined {
  if (bytes < leastTold) return undefined
  const until = new Date(Date.now() + longestKept).toLocaleDateString('zh-CN')
  const size = `${Math.round(bytes / 1_000_000)} MB`
  return `删除的内容还留有 ${size} 副本供撤销，占用磁盘到 ${until}；用户点这一步下面的“彻底删除”可以立即腾出空间。`
}
