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
