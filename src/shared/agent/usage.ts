export interface TokenUsage {
  prompt: number
  completion: number
  total: number
  cacheRead?: number
  cacheCreation?: number
  reasoning?: number
  /** A fraction from 0 to 1. */
  cacheHitRate?: number
  /** Prompt tokens of the latest call alone. */
  lastPrompt?: number
  estimated?: boolean
}

export const noUsage: TokenUsage = { prompt: 0, completion: 0, total: 0 }

export function addUsage(sum: TokenUsage, more: TokenUsage): TokenUsage {
  const result: TokenUsage = {
    prompt: sum.prompt + more.prompt,
    completion: sum.completion + more.completion,
    total: sum.total + more.total,
  }
  for (const key of ['cacheRead', 'cacheCreation', 'reasoning'] as const)
    if (sum[key] !== undefined || more[key] !== undefined) result[key] = (sum[key] ?? 0) + (more[key] ?? 0)
  const hitRates = [sum.cacheHitRate, more.cacheHitRate].filter((rate) => rate !== undefined)
  if (hitRates.length > 0) result.cacheHitRate = Math.max(...hitRates)
  const lastPrompt = more.lastPrompt ?? sum.lastPrompt
  if (lastPrompt !== undefined) result.lastPrompt = lastPrompt
  if (sum.estimated || more.estimated) result.estimated = true
  return result
}
