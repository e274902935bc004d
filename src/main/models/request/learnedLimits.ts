import { Refusals } from './Refusals'
import type { RefusedImages } from './refusedImages'
import type { ProviderConfig } from './types'

/** What earlier requests have revealed about a model of a service. */
export interface LearnedLimits {
  refusals: Refusals
  refusedImages: RefusedImages
  /** The tokens to which a request was shortened after the service had refused a longer one; else Infinity. */
  readableLength: number
  /** The longest answer that a request may ask for, in tokens. */
  longestAnswer: number
  /** How many tools the service takes in a request. */
  mostTools: number
  /** The longest context, in tokens, with which Ollama was asked to load this model. */
  loadedLength: number
  forgetAt: number
}

/** After an hour, everything is tried again: a refusal may have been temporary, and models are updated. */
const lifetimeMs = 3_600_000

const learned = new Map<string, LearnedLimits>()

/** Returns the limits of a model. All clients share them, because each question and each task has its own client. */
export function learnedLimits(service: string, { baseUrl, model }: ProviderConfig): LearnedLimits {
  const key = `${service} ${baseUrl} ${model}`
  const known = learned.get(key)
  if (known && Date.now() < known.forgetAt) return known
  const limits = {
    refusals: new Refusals(),
    refusedImages: new Set<string>(),
    readableLength: Infinity,
    longestAnswer: Infinity,
    mostTools: Infinity,
    loadedLength: 8192,
    forgetAt: Date.now() + lifetimeMs,
  }
  learned.set(key, limits)
  return limits
}
