import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { ownSystemPrompt } from '../../services/models/aiConfig'
import { modelOfConnection, chosenModel, connectionTo } from '../../services/models/chosenModel'
import { modelOfEntry, customModels } from '../../services/models/customModels'
import { menuModels } from '../../services/models/menuModels'
import { agentById } from './customAgents'

/** Returns an agent's own model; undefined if it has none or it isn't connected. */
export function modelOfAgent(agent?: AgentDefinition): ModelChoice | undefined {
  if (!agent || agent.model === CHOSEN_MODEL) return undefined
  const { model } = agent
  const own = customModels().find((entry) => entry.model === model)
  if (own) return modelOfEntry(own)
  const preset = menuModels().find(({ id }) => id === model)
  const connection = preset && connectionTo(preset)
  return connection && modelOfConnection(connection)
}

/** Returns the model for a conversation with this agent; null if no model is connected. */
export const modelFor = (agentId?: string): ModelChoice | null =>
  modelOfAgent(agentById(agentId)) ?? chosenModel()

/** Returns the task options that follow from the user's system prompt and the selected agent. */
export function agentTaskOptions(agent?: AgentDefinition) {
  const own = ownSystemPrompt()
  if (!agent) return { agentSystemPrompt: own || undefined }
  const { systemPrompt, enabledTools, ...agentSettings } = agent.config
  return {
    agentSystemPrompt: [own, systemPrompt].filter(Boolean).join('\n\n') || undefined,
    enabledTools: enabledTools.length > 0 ? enabledTools : undefined,
    agentSettings,
  }
}
