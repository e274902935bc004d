import type { LLMProvider } from './types'

/** How many characters a model can surely read at once: a Chinese one may take a token. Infinity while that is unknown. */
export const roomOf = (model: Pick<LLMProvider, 'roomForMessages'>): number =>
  model.roomForMessages?.([]) ?? Infinity
