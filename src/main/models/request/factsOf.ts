import { type ModelFacts, modelFacts } from '../../../shared/models/models'
import { listedFacts } from './listedFacts'
import type { ProviderConfig } from './types'

/** Returns the known properties of a model: what the user has set, else what its service says, else what is usual. */
export const factsOf = (config: ProviderConfig): ModelFacts => ({
  ...modelFacts(config.model),
  ...known(listedFacts(config)),
  ...known(config.facts ?? {}),
})

const known = (facts: ModelFacts): ModelFacts =>
  Object.fromEntries(Object.entries(facts).filter(([, fact]) => fact !== undefined))
