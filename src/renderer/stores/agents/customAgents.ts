import { create } from 'zustand'
import type { AgentDefinition, AgentFields } from '../../../shared/hostApi/agentManager'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { isRecord, parseList } from '../../../shared/record'
import { failure } from '../../../shared/result'
import { ownSystemPrompt } from '../../services/aiConfig'
import { choiceOf, customModels } from '../../services/customModels'
import { getSetting, hydrateSettings, setSetting } from '../../storage/settingsDb'
import { changeConversation } from '../conversations/conversationStore'
import { allModels } from '../useModelPresetsStore'
import { choiceOver, chosenModel, connectionTo } from '../../services/chosenModel'

interface CustomAgents {
  agents: AgentDefinition[]
  /** They have been read, or why not. */
  isKnown: boolean
  problem?: string
}

/** The agents that the user has made. */
export const useCustomAgents = create<CustomAgents>()(() => ({ agents: [], isKnown: false }))
const { getState, setState } = useCustomAgents

export const agentById = (id?: string): AgentDefinition | undefined =>
  getState().agents.find((agent) => agent.id === id)

export const useAgent = (id?: string): AgentDefinition | undefined => useCustomAgents(() => agentById(id))

export async function loadAgents(): Promise<void> {
  const answer = await hostApi.agentManager.list().catch(failure)
  if (!answer.success) return setState({ isKnown: true, problem: answer.error || '加载智能体列表失败' })
  setState({ agents: answer.agents, isKnown: true, problem: undefined })
}

/** Follows what is changed here, in another window or in an agent's text. Answers how to end. */
export const followAgents = () =>
  hostApi.agentManager.onChanged((id, changed) =>
    setState(({ agents }) => {
      if (!changed) return { agents: agents.filter((agent) => agent.id !== id) }
      const at = agents.findIndex((agent) => agent.id === id)
      return { agents: at < 0 ? [changed, ...agents] : agents.with(at, changed) }
    }),
  )

/** Changes the agent with this id, or makes a new one. */
export function saveAgent(fields: AgentFields, id?: string) {
  const { update, create } = hostApi.agentManager
  return (id ? update(id, fields) : create(fields)).catch(failure)
}

export async function startCustomAgents(): Promise<void> {
  await importLegacyAgents().catch(() => {}) // the next start tries again
  await loadAgents()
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
    const config = { systemPrompt: text(systemPrompt), autoApproveTools: true }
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

/** What answers in a conversation in which this agent works, if any does; nothing while no model is connected. */
export const modelFor = (agentId?: string): ModelChoice | null =>
  modelOfAgent(agentById(agentId)) ?? chosenModel()

/** What the user wants of whoever carries out a task, and of the agent that was chosen. */
export function toldOfAgent(agent?: AgentDefinition) {
  const own = ownSystemPrompt()
  if (!agent) return { agentSystemPrompt: own || undefined }
  const { systemPrompt, enabledTools, ...agentSettings } = agent.config
  return {
    agentSystemPrompt: [own, systemPrompt].filter(Boolean).join('\n\n') || undefined,
    enabledTools: enabledTools.length > 0 ? enabledTools : undefined,
    agentSettings,
  }
}
