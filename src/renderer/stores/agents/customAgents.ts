import { create } from 'zustand'
import type { AgentDefinition, AgentFields } from '../../../shared/hostApi/agentManager'
import { failure } from '../../../shared/result'
import { changeConversation } from '../conversations/conversationStore'
import { importLegacyAgents } from './importLegacyAgents'

interface CustomAgents {
  agents: AgentDefinition[]
  /** Whether the agents have been read, successfully or not. */
  isKnown: boolean
  problem?: string
}

/** The agents that the user has created. */
export const useCustomAgents = create<CustomAgents>()(() => ({ agents: [], isKnown: false }))
const { getState, setState } = useCustomAgents

export const agentById = (id?: string): AgentDefinition | undefined =>
  getState().agents.find((agent) => agent.id === id)

export const useAgent = (id?: string): AgentDefinition | undefined => useCustomAgents(() => agentById(id))

export async function loadAgents(): Promise<void> {
  const result = await hostApi.agentManager.list().catch(failure)
  if (!result.success) return setState({ isKnown: true, problem: result.error || '加载智能体列表失败' })
  setState({ agents: result.agents, isKnown: true, problem: undefined })
}

/**
 * Updates the list when an agent is changed here, in another
 * window or in its file. Returns a function that stops this.
 */
export const watchAgents = () =>
  hostApi.agentManager.onChanged((id, changed) =>
    setState(({ agents }) => {
      if (!changed) return { agents: agents.filter((agent) => agent.id !== id) }
      const at = agents.findIndex((agent) => agent.id === id)
      return { agents: at < 0 ? [changed, ...agents] : agents.with(at, changed) }
    }),
  )

/** Changes the agent with this id, or creates a new one. */
export function saveAgent(fields: AgentFields, id?: string) {
  const { update, create } = hostApi.agentManager
  return (id ? update(id, fields) : create(fields)).catch(failure)
}

export async function startCustomAgents(): Promise<void> {
  await importLegacyAgents().catch(() => {}) // the next start tries again
  await loadAgents()
}

/** Lets this agent answer in the conversation from now on. */
export const chooseAgent = (conversationId: string, agentId: string): void =>
  changeConversation(conversationId, (conversation) => ({ ...conversation, mode: 'craft', agentId }))
