import type { SecurityLevel } from '../../../tools/registry/types'
import type { AgentConfig } from '../../task/state/AgentState'
import type { TaskToolRegistry } from '../../toolset/registryView'

const ranks: Record<SecurityLevel, number> = { low: 0, medium: 1, high: 2 }

/** Whether a harmless call may run without asking the user. */
export function shouldAutoApprove(
  toolName: string,
  autoApproveLevel: AgentConfig['autoApproveLevel'] = 'high',
  registry: Pick<TaskToolRegistry, 'getSecurityLevel'>,
): boolean {
  return ranks[registry.getSecurityLevel(toolName)] <= (ranks[autoApproveLevel] ?? 0)
}
