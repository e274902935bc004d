import { type ModelFacts, modelFacts } from '../../../shared/models/models'
import type { ProviderConfig } from './types'

/** Returns the known properties of a model. Values that the user has set take precedence. */
export function factsOf({ model, facts = {} }: ProviderConfig): ModelFacts {
  const chosen = Object.entries(facts).filter(([, fact]) => fact !== undefined)
  return { ...modelFacts(model), ...Object.fromEntries(chosen) }
}
