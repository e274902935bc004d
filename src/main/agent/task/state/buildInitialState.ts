import type { TaskRun } from '../TaskRun'
import { type AgentState, emptyState } from './AgentState'

export function buildInitialState(run: TaskRun): AgentState {
  const { task, assignment, llmProvider, workspacePath = '', allowedPaths = [], visionImagePaths = [] } = run
  const { request } = task
  const { autoApproveTools = true, ...settings } = request.agentSettings ?? {}
  const state = emptyState()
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
      ...settings,
      modelId: llmProvider.config.model,
      autoApproveLevel: autoApproveTools ? 'high' : 'low',
    },
    rolePrompt: assignment?.prompt ?? '',
    mayOnlyAnswer: assignment?.mayOnlyAnswer ?? false,
    visionImagePaths,
    // The execute node needs an open step to work on.
    plan: [{ description: request.goal, status: 'pending' }],
    taskStartedAt: Date.now(),
  }
}
