import type { TaskRequestContext } from '../../../shared/agent/requests'

/** What a task is run with, besides its goal. */
export interface TaskRunOptions {
  workspacePath?: string
  /** Folders beside the workspace in which the task may write. */
  allowedPaths?: string[]
  conversationId?: string
  metadata?: TaskRunMetadata
}

export interface TaskRunMetadata extends Pick<
  TaskRequestContext,
  'conversationContext' | 'conversationHistory' | 'conversationMessages' | '_debugMode'
> {
  mode?: string
  /** The role prompt of the chosen agent. */
  agentSystemPrompt?: string
  /** Files of the task's reference images. */
  visionImagePaths?: string[]
  /** Names of the tools that may be used; none named means all. */
  enabledTools?: string[]
  memories?: { title: string; content: string }[]
  stepByStep?: boolean
  /** The user has agreed to this conversation's plans once and for all. */
  approvesPlans?: boolean
  searchEnabled?: boolean
}
