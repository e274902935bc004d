import { create } from 'zustand'
import type { AgentDefinition } from '../../shared/hostApi/agentManager'
import type { ModelChoice } from '../../shared/hostApi/models'
import { isRecord, parseList } from '../../shared/record'
import { ownSystemPrompt } from '../services/aiConfig'
import { choiceOf, customModels } from '../services/customModels'
import { getSetting, hydrateSettings, setSetting } from '../storage/settingsDb'
import { changeConversation } from './conversations/conversationStore'
import { allModels } from './useModelPresetsStore'
import { choiceOver, connectionTo } from '../services/chosenModel'

/** The model of an agent that has none of its own: whichever is chosen in the chat. */
export const CHOSEN_MODEL = 'auto'

export const useCustomAgents = create<{ agents: AgentDefinition[] }>()(() => ({ agents: [] }))

export const agentById = (id?: string): AgentDefinition | undefined =>
  useCustomAgents.getState().agents.find((agent) => agent.id === id)

export const useAgent = (id?: string): AgentDefinition | undefined => useCustomAgents(() => agentById(id))

export async function loadAgents(): Promise<void> {
  const answer = await hostApi.agentManager.list()
  if (answer.success) useCustomAgents.setState({ agents: answer.agents })
}

export async function startCustomAgents(): Promise<void> {
  await importLegacyAgents().catch(() => {}) // the next start tries again
  await loadAgents().catch(() => {})
}

/** Earlier versions kept them among the settings. */
async function importLegacyAgents(): Promise<void> {
  const isKnown = await hydrateSettings()
  if (!isKnown || getSetting('custom_agents_migrated_v1') === 'true') return
  const legacy = parseList(getSetting('custom_agents')).filter(isRecord)
  const known = legacy.length > 0 ? await hostApi.agentManager.list() : undefined
  if (known && !known.success) return
  const names = known?.agents.map(({ name }) => name) ?? []
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
  for (const { name, icon, description, systemPrompt } of legacy) {
    if (!name || names.includes(String(name))) continue
    const config = { systemPrompt: text(systemPrompt) }
    const fields = { name: String(name), icon: text(icon), description: text(description), config }
    await hostApi.agentManager.create({ ...fields, provider: CHOSEN_MODEL, model: CHOSEN_MODEL })
  }
  setSetting('custom_agents_migrated_v1', 'true')
}

/** Its work is done by this agent from now on. */
export const chooseAgent = (conversationId: string, agentId: string): void =>
  changeConversation(conversationId, (conversation) => ({ ...conversation, mode: 'craft', agentId }))

/** How the agent's own model is reached; nothing while it isn't connected. */
export function modelOfAgent(agent?: AgentDefinition): ModelChoice | undefined {
  if (!agent || agent.model === CHOSEN_MODEL) return undefined
  const { model } = agent
  const own = customModels().find((entry) => entry.model === model)
  if (own) return choiceOf(own)
  const preset = allModels().find(({ id }) => id === model)
  const connection = preset && connectionTo(preset)
  return connection && choiceOver(connection)
}

/** What the user wants of whoever carries out a task, and of the agent that was chosen. */
export function toldOfAgent(agent?: AgentDefinition) {
  const { systemPrompt = '', enabledTools = [] } = agent?.config ?? {}
  return {
    agentSystemPrompt: [ownSystemPrompt(), systemPrompt].filter(Boolean).join('\n\n') || undefined,
    enabledTools: enabledTools.length > 0 ? enabledTools : undefined,
  }
}
