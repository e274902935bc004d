import type { AgentSettings } from '../hostApi/agentManager'
import type { ModelChoice } from '../hostApi/models'
import type { AttachedFile } from '../hostApi/chat'
import type { TurnEnding } from './ending'
import type { AgentStep } from './events'
import type { TaskCheckpoint } from './records'
import type { TokenUsage } from './usage'

export interface TaskRequest extends ModelChoice {
  taskId: string
  /** Whose task it is. What it learns and leaves open is told to no other account's tasks. */
  userId?: string
  goal: string
  /** "craft" when absent; also "plan", which shows a plan first, and "ask", which answers without tools. */
  mode?: string
  stepByStep?: boolean
  enabledTools?: string[]
  agentSystemPrompt?: string
  /** Those of the chosen agent; without one the program's own hold. */
  agentSettings?: AgentSettings
  memories?: { title: string; content: string }[]
  context?: TaskRequestContext
}

/** A call that the user was asked about, and has allowed. */
export interface AllowedCall {
  toolName: string
  subject: string
  folder?: string
}

/** One message of the conversation that a task continues. */
export interface EarlierMessage {
  id: string
  role: 'user' | 'assistant'
  /** The task that has answered with it. What the model saw then is stored under this id. */
  taskId?: string
  /** For a model that has not seen it: what the page has of it. */
  content: string
  /** The words alone, where `content` holds attached files, too. */
  said?: string
}

export interface TaskRequestContext {
  workspacePath?: string
  conversationId?: string
  conversationContext?: string
  visionAttachments?: { name: string; dataUrl: string }[]
  /** What is neither text nor image: the task finds it as files. */
  attachedFiles?: AttachedFile[]
  _debugMode?: 'analysis-only'
  goal?: string
  /** All that stands in the conversation before the task, the newest last. */
  earlierMessages?: EarlierMessage[]
  /** The conversation's plans need no consent. */
  approvesPlans?: boolean
  /** A schedule has begun it: nobody is there to answer questions. */
  isUnattended?: boolean
  /** What an unattended task may do although nobody can bring back what it takes. */
  allowedCalls?: AllowedCall[]
  checkpoint?: TaskCheckpoint
  /** What the user has replied to the checkpoint's task, which waits for it. Absent when the task was cut off. */
  reply?: string
}

export interface CustomRole {
  id: string
  name: string
  [field: string]: unknown
}

export interface TeamTaskRequest extends TaskRequest {
  roleIds: readonly string[]
  customRoles?: readonly CustomRole[]
  /** What is no work for a team, such as a question, is left to a single agent. */
  mayBeAlone?: boolean
}

/** What a team has come to. */
export interface TeamResult {
  success: boolean
  /** The conclusions of its roles, one after another. */
  result: string
  /** False when a single agent has answered in its place. */
  isByTeam: boolean
}

/** All that a failed task's result says; what went wrong was told in the line before it. */
export const FAILED_TEXT = '请求失败，请重试'

export interface TaskResult {
  success: boolean
  /** Absent when the task broke off with an error or was stopped. */
  ending?: TurnEnding
  result: string
  /** What the model has answered, without what the result tells the user beside it. */
  answer?: string
  error?: string
  steps: AgentStep[]
  tokenUsage: TokenUsage
}
