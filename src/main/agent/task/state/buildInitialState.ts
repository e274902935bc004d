import type { TaskRunOptions } from '../TaskRunOptions'
import { type AgentConfig, type AgentState, emptyState } from './AgentState'

interface InitialStateOptions extends TaskRunOptions {
  taskId: string
  /** What differs from the default configuration, such as the model's name. */
  config?: Partial<AgentConfig>
  /** The texts of the skills that were chosen for the goal. */
  skillGuide?: string
}

export function buildInitialState(goal: string, options: InitialStateOptions): AgentState {
  const { metadata = {}, assignment } = options
  const state = emptyState()
  return {
    ...state,
    taskId: options.taskId,
    goal,
    workspacePath: options.workspacePath ?? '',
    allowedPaths: options.allowedPaths ?? [],
    conversationId: options.conversationId ?? '',
    userId: options.userId ?? '',
    config: { ...state.config, ...options.config },
    order: assignment?.order ?? '',
    agentSystemPrompt: metadata.agentSystemPrompt?.trim() ?? '',
    memories: metadata.memories ?? [],
    skillGuide: options.skillGuide ?? '',
    mayEndInWords: assignment?.mayEndInWords ?? false,
    visionImagePaths: metadata.visionImagePaths ?? [],
    // Without an open step the execute node would have nothing to do.
    plan: [{ description: goal, status: 'pending' }],
    stepByStepMode: metadata.stepByStep ?? false,
    taskStartedAt: Date.now(),
  }
}
