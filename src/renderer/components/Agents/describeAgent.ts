import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { serviceById } from '../../../shared/models/services'

/** None named means all. */
export const toolCountOf = (names: string[]): string =>
  names.length > 0 ? `${names.length} 个工具` : '全部工具'

/** What answers for it. */
export function modelTextOf({ model, provider }: AgentDefinition): string {
  if (model === CHOSEN_MODEL) return '对话里选择的模型'
  const service = serviceById(provider)?.name
  return service ? `${service} · ${model}` : model
}
