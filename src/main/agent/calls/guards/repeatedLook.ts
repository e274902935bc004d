import type { PreparedCall } from '../PreparedCall'
import type { CallMemory } from '../CallMemory'
import { type Guard, run } from './Guard'

const EXPLORE_CACHE_MAX_CHARS = 20_000

/** Where nothing has changed, the same look finds the same: the model gets what it found before. */
export const repeatedLook: Guard = (call, { memory }) => {
  const key = lookKey(call)
  if (key === undefined) return run
  if (!memory.executedToolKeys.has(key)) {
    memory.executedToolKeys.add(key)
    return run
  }
  const { name } = call
  const found = memory.exploreCache.get(key)
  const refusal = { kind: 'refuse', notice: `⏭️ 跳过重复工具调用: ${name}`, isAnswered: true } as const
  if (found === undefined)
    return {
      ...refusal,
      status: 'skipped_duplicate',
      answer: `⏭️ 已跳过: 工具 "${name}" 以相同参数已执行过，无需重复调用`,
    }
  return {
    ...refusal,
    status: 'skipped_explore_duplicate',
    answer: `⏭️ 已跳过: 探索工具 "${name}" 已对相同目标（${key}）执行过，下方是上次完整结果——你**已经掌握该信息**，请直接基于它继续推进任务，严禁再次发起完全相同的探索调用（那会浪费轮次、陷入重复循环）。
（该快照拍摄于更早时刻；若你此后有写盘或执行命令，这份结果可能已过期——若因此判断不了现状，请换一个不同参数重新探查，不要基于过期快照下结论。）

${found}`,
  }
}

export function rememberLook(call: PreparedCall, result: string, memory: CallMemory): void {
  const key = lookKey(call)
  if (key === undefined) return
  memory.exploreCache.set(
    key,
    result.length > EXPLORE_CACHE_MAX_CHARS
      ? `${result.slice(0, EXPLORE_CACHE_MAX_CHARS)}\n…(结果已截断缓存，如需更多请换更精确的关键词/路径)`
      : result,
  )
}

/** A failure may be gone the next time. */
export function forgetLook(call: PreparedCall, memory: CallMemory): void {
  const key = lookKey(call)
  if (key !== undefined) memory.executedToolKeys.delete(key)
}

/** To be called when anything may have changed. */
export function forgetLooks(memory: CallMemory): void {
  memory.executedToolKeys.clear()
  memory.exploreCache.clear()
}

/** Nothing for calls that may be repeated: the world outside changes by itself, and files have a guard of their own. */
function lookKey({ name, args, tool, effects }: PreparedCall): string | undefined {
  const { reads, writes, deletes, mayWriteAnything, usesNetwork, isInOrder } = effects
  const isLook = writes.length + deletes.length === 0 && !mayWriteAnything && !isInOrder
  if (!tool || !isLook || usesNetwork || tool.showsFiles || tool.showsImages) return undefined
  // The same folder may be named in several ways.
  const { path: _, ...rest } = args
  const sorted = Object.entries(reads.length > 0 ? rest : args).toSorted(([a], [b]) => (a < b ? -1 : 1))
  return [name, ...reads, JSON.stringify(Object.fromEntries(sorted))].join('|')
}
