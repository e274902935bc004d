import { basename } from 'node:path'
import { getFileMtimeMs } from '../../memory/taskFileCache'
import { type Guard, run } from './Guard'

const MAX_CONSECUTIVE_REPEAT = 3

/** Stops a model that reads the same unchanged file again and again; reading on, page by page, is none of that. */
export const readLoop: Guard = async ({ args, tool, effects }, { memory }) => {
  const [target] = effects.reads
  if (!tool?.showsFiles || !target || Number(args.offset) > 1) return run
  const mtimeMs = await getFileMtimeMs(target)
  if (mtimeMs === null) return run
  const known = memory.readCountByTarget.get(target)
  const count = known?.mtimeMs === mtimeMs ? known.count + 1 : 1
  memory.readCountByTarget.set(target, { count, mtimeMs })
  if (count <= MAX_CONSECUTIVE_REPEAT) return run
  return {
    kind: 'refuse',
    isAnswered: true,
    status: 'read_loop_breaker',
    notice: `🛑 读取熔断: ${basename(target)} 已累计读取 ${count} 次（内容未变），跳过本次`,
    answer: buildReadLoopBreakerMsg(target, count),
  }
}

function buildReadLoopBreakerMsg(path: string, count: number): string {
  return `🛑 读取熔断（连续 ${count} 次读取 ${path} 且内容未变化）：检测到「反复读取同一未变更文件」的死循环。
【该不该重读，按「已读文件快照」的标注判断（口径与静态纪律一致）】
① 标注 ✏️（本会话已改过，快照就是最新内容）：不要重读，直接基于快照继续；
② 标注 📖（未改动，保留的是读取时的内容）：通常已经够用；只有怀疑它被外部改动时才重读一次，那是允许且必要的；
③ 标注 ⚠️ 或不在快照里：可以重读；大文件用 offset 配合 limit: 150 分页读取，不要整份读取。
【禁止】为了「确认一下」而重读上次读取后没有改动过的文件。
其余情况：用 content-search 按关键词查找，或停止调用读取工具并结束任务。`
}
