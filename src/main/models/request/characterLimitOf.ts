import type { LLMProvider } from './types'

/**
 * Returns how many characters a model can certainly read at once, with one token per character. Infinity if unknown.
 */
export const characterLimitOf = (model: Pick<LLMProvider, 'roomForMessages'>): number =>
  model.roomForMessages?.([]) ?? Infinity
