/*
 * Translates a run into the first state of its task, laying the run's values over the defaults of
 * `emptyState`, with the whole goal as a single pending step.
 */
import type { TaskRun } from '../TaskRun'
import { type AgentState, emptyState } from './AgentState'

export function buildInitialState(run: TaskRun): AgentState {
  const { task, assignment, llmProvider, workspacePath = '', allowedPaths = [], visionImagePaths = [] } = run
  const { request } = task
  const state = emptyState()
  // Later spreads win: in `config` the request's settings override the defaults, and the
  // provider's model overrides both. Earlier calls are copied into a new list.
  return {
    ...state,
    taskId: task.taskId,
    request,
    goal: request.goal,
    workspacePath,
    allowedPaths,
    conversationId: request.context.conversationId ?? '',
    config: {
      ...state.config,
      ...request.agentSettings,
      modelId: llmProvider.config.model,
    },
    rolePrompt: assignment?.prompt ?? '',
    mayOnlyAnswer: assignment?.mayOnlyAnswer ?? false,
    rolesLeft: assignment?.rolesLeft ?? [],
    rolesAfter: assignment?.rolesAfter ?? [],
    toolExecutions: [...(assignment?.earlierCalls ?? [])],
    visionImagePaths,
    plan: [{ description: request.goal, status: 'pending' }],
    taskStartedAt: Date.now(),
  }
}
