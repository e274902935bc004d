import { getFileMtimeMs } from '../../memory/taskFileCache'
import { replaceText } from '../../../tools/files/edits/replaceText'
import type { ToolArgs } from '../../../tools/registry/types'
import { readText } from '../../../workspace/files/readText'
import { type Guard, run } from './Guard'

/** An edit that was made up from memory hits the wrong place: the file must have been seen as it stands. */
export const freshRead: Guard = async ({ name, args, tool, effects }, { memory }) => {
  const [target] = effects.writes
  if (!tool?.needsFreshRead || !target) return run
  const mtimeMs = await getFileMtimeMs(target)
  if (mtimeMs === null) return run // the tool tells what there is instead
  if (memory.fileReadCache.get(target)?.mtimeMs === mtimeMs || (await fits(args, target))) return run
  memory.readCountByTarget.delete(target)
  return {
    kind: 'refuse',
    status: 'edit_requires_fresh_read',
    notice: `🛑 拦截编辑调用: ${name}（缺少目标文件真实读取快照）`,
    answer: `🛑 编辑前校验未通过：${name} 需要基于「${target} 的磁盘真实内容」发起编辑，但当前上下文中没有该文件的**最新真实读取快照**（或快照已过期）。
请先对该文件执行一次 file-read（获得真实最新内容），再基于读到的真实内容构造编辑参数；绝对禁止凭之前的缓存 / 对话摘要 / 压缩上下文拼编辑参数（那正是导致反复修改失败的根因）。
✅ 正确流程：① file-read 拿到最新真实内容；② 优先用 replace-in-file 完成修改——以读到的真实内容里连续、唯一的片段作为 oldString、改后内容作为 newString，无需手抄行号/文本，彻底避免「凭记忆拼代码 → 反复失败」。`,
  }
}

/** Whoever can name the text that is to be replaced knows the file. */
async function fits({ oldString, newString, replaceAll }: ToolArgs, target: string): Promise<boolean> {
  if (typeof oldString !== 'string') return false
  try {
    const { content } = await readText(target)
    return replaceText(content, oldString, String(newString), replaceAll === true).replaced > 0
  } catch {
    return false // it does not stand there, or not only once
  }
}
