import type { ClientErrorReport } from '../../../shared/hostApi/shell'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMProvider } from '../../models/request/types'
import type { TaskToolRegistry } from '../toolset/registryView'
import type { Task } from './Task'
import type { AgentNodes } from './nodes'
import type { TurnFiles } from './turn/TurnFiles'

/** Services from other parts of the program that the agent uses. */
export interface AgentServices {
  nodes: AgentNodes
  slots: {
    /** Throws an error with a message for the user if the limit of parallel tasks is reached. */
    acquire(taskId: string): Promise<void>
    release(taskId: string): Promise<void>
    settle(taskId: string, title: string): Promise<void>
  }
  /** The messages that the model has seen in each conversation. */
  turns: TurnFiles
  reportError(report: ClientErrorReport): void
}

/** The work of one team role. */
export interface Assignment {
  roleName: string
  /** Tells the model its role. The goal comes before it, or is in the conversation already. */
  prompt: string
  /** Whether the role may end with only an answer, even if the goal asks for changes. */
  mayOnlyAnswer: boolean
  /** The list of available skills for the prompt. */
  skillGuide: string
  /** The calls of the previous roles. */
  earlierCalls: readonly ToolExecutionRecord[]
  /** The ids of the roles that continue the work. Only the last role is judged, over the work of all. */
  rolesAfter: readonly string[]
  /** The ids of all roles that haven't ended. */
  rolesLeft: readonly string[]
}

/** A running task with the services and settings that it uses. The request is in `task.request`. */
export interface TaskRun {
  task: Task
  /** The title for the cloud service; the goal if undefined. */
  title?: string
  assignment?: Assignment
  workspacePath?: string
  /** Folders outside the workspace in which the task may write. */
  allowedPaths?: string[]
  /** The paths of the saved images of the request. */
  visionImagePaths?: string[]
  /** The paths of its other saved attachments. */
  attachedPaths?: string[]
  llmProvider: LLMProvider
  toolRegistry: TaskToolRegistry
  services: AgentServices
}
