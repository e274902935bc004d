import type { AgentDefinition } from '../../../shared/hostApi/agentManager'

/** Returns the agents whose name, description, model, provider or tags contain the text. */
export function findAgents(agents: AgentDefinition[], text: string): AgentDefinition[] {
  const searchText = text.trim().toLowerCase()
  if (!searchText) return agents
  return agents.filter(({ name, description, model, provider, tags }) =>
    [name, description, model, provider, ...tags].some((word) => word.toLowerCase().includes(searchText)),
  )
}
