import { Refusals } from './Refusals'
import type { ProviderConfig } from './types'

/** What earlier requests have shown about a model at a service. */
export interface LearnedLimits {
  refusals: Refusals
  /** In tokens: the longest context that Ollama was asked to load this model with. */
  loadedLength: number
  forgetAt: number
}

/** A refusal may have been temporary, and models are updated: all of it is tried again after an hour. */
const lifetimeMs = 3_600_000

const learned = new Map<string, LearnedLimits>()

/** Shared by all clients of a model, since each question and each task has a client of its own. */
export function learnedLimits(service: string, { baseUrl, model }: ProviderConfig): LearnedLimits {
  const key = `${service} ${baseUrl} ${model}`
  const known = learned.get(key)
  if (known && Date.now() < known.forgetAt) return known
  const limits = { refusals: new Refusals(), loadedLength: 8192, forgetAt: Date.now() + lifetimeMs }
  learned.set(key, limits)
  return limits
}
