import { mayRunProgramsOf, trustIn } from '../../../workspace/trust/trust'
import type { AgentState } from './AgentState'

/**
 * Whether the program may run a project's own checks. In a project from elsewhere they run like the agent's commands:
 * without a question, unless the user wants to be asked before each step, and not if the user has refused to trust it.
 */
export async function mayRunChecks(
  folder: string,
  { config, request }: Pick<AgentState, 'config' | 'request'>,
): Promise<boolean> {
  const asksFirst = !config.autoApproveTools || request.stepByStep === true
  return (await trustIn(folder)) ?? (!asksFirst || (await mayRunProgramsOf(folder)))
}
