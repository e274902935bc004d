import type { PlanStep } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { buildLoopSystemPrompt } from '../prompts/buildLoopSystemPrompt'
import { buildWorkspaceSummary } from '../prompts/buildWorkspaceSummary'
import type { AgentState } from '../task/state/AgentState'
import type { TaskToolRegistry } from '../toolset/registryView'

/** What the model is told of a task when a run begins. It stays as it is, so that services need not read it again. */
export async function briefOf(
  task: AgentState,
  plan: PlanStep[],
  toolRegistry: TaskToolRegistry,
): Promise<LLMMessage[]> {
  const texts = await Promise.all([
    buildWorkspaceSummary(task.goal, task.workspacePath),
    buildLoopSystemPrompt(task, plan, toolRegistry.getToolDefinitions()),
  ])
  return texts.filter(Boolean).map((content) => ({ role: 'system', content }))
}
