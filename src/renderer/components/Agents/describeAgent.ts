import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { serviceById } from '../../../shared/models/services'

/** Describes the number of allowed tools. An empty list allows all. */
export const toolCountOf = (names: string[]): string =>
  names.length > 0 ? `${names.length} 个工具` : '全部工具'

/** Describes an agent's model. */
export function modelTextOf({ model, provider }: AgentDefinition): string {
  if (model === CHOSEN_MODEL) return '对话里选择的模型'
  const service = serviceById(provider)?.name
  return service ? `${service} · ${model}` : model
}
