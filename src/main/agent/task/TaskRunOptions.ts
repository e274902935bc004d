import type { TaskRequestContext } from '../../../shared/agent/requests'
import type { AgentSettings } from '../../../shared/hostApi/agentManager'

/** What a task is run with, besides its goal. */
export interface TaskRunOptions {
  workspacePath?: string
  /** Folders beside the workspace in which the task may write. */
  allowedPaths?: string[]
  conversationId?: string
  userId?: string
  assignment?: Assignment
  metadata?: TaskRunMetadata
}

/** The share that one of several has in a goal. */
export interface Assignment {
  /** What the model is told to do. */
  order: string
  /** What it says may be all that is wanted of it, whatever the goal asks for. */
  mayEndInWords: boolean
  /** What the skills say that were chosen for the goal. */
  skillGuide: string
}

export interface TaskRunMetadata extends Pick<
  TaskRequestContext,
  'conversationContext' | 'earlierMessages' | '_debugMode'
> {
  mode?: string
  /** The role prompt of the chosen agent. */
  agentSystemPrompt?: string
  agentSettings?: AgentSettings
  /** Files of the task's reference images. */
  visionImagePaths?: string[]
  /** Names of the tools that may be used; none named means all. */
  enabledTools?: string[]
  memories?: { title: string; content: string }[]
  stepByStep?: boolean
  /** The user has agreed to this conversation's plans once and for all. */
  approvesPlans?: boolean
}
