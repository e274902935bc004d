import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { ownSystemPrompt } from '../../services/models/aiConfig'
import { choiceOver, chosenModel, connectionTo } from '../../services/models/chosenModel'
import { choiceOf, customModels } from '../../services/models/customModels'
import { allModels } from '../useModelPresetsStore'
import { agentById } from './customAgents'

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
