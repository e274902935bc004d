import { type ModelFacts, modelFacts } from '../../../shared/models/models'
import type { ProviderConfig } from './types'

/** What is known of a client's model. */
export function factsOf({ model, facts = {} }: ProviderConfig): ModelFacts {
  const told = Object.entries(facts).filter(([, fact]) => fact !== undefined)
  return { ...modelFacts(model), ...Object.fromEntries(told) }
}
