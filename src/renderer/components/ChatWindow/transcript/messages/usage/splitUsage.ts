import type { TokenUsage } from '../../../../../../shared/agent/usage'

/** Splits an answer's tokens into categories. The rates and the widths of the bar's parts are percentages. */
export function splitUsage(usage: TokenUsage) {
  const { prompt: input, completion: output, cacheRead = 0, cacheCreation: writes = 0, reasoning = 0 } = usage
  const toldRate = (usage.cacheHitRate ?? 0) * 100
  const shareOf = (part: number) => (input > 0 ? Math.min(100, (part / input) * 100) : 0)
  const hitRate = toldRate || shareOf(cacheRead)
  const hits = cacheRead || Math.round((input * toldRate) / 100)
  const write = toldRate ? 0 : shareOf(writes)
  return {
    ...{ input, output, reasoning, writes, hits, hitRate },
    misses: Math.max(0, input - hits - writes),
    reply: Math.max(0, output - reasoning),
    bar: { hit: hitRate, write, miss: Math.max(0, 100 - hitRate - write) },
  }
}
