import type { ClientErrorReport } from '../../../shared/hostApi/shell'
import type { LLMProvider } from '../../models/request/types'
import type { TaskToolRegistry } from '../toolset/registryView'
import type { Task } from './Task'
import type { AgentNodes } from './nodes'
import type { TurnFiles } from './turn/TurnFiles'

/** What the engine is given by the parts of the program that it doesn't know. */
export interface AgentServices {
  nodes: AgentNodes
  slots: {
    /** Throws a text for the user when there is no room for a further task. */
    acquire(taskId: string): Promise<void>
    release(taskId: string): Promise<void>
    settle(taskId: string, title: string): Promise<void>
  }
  /** What the model has seen of each conversation. */
  turns: TurnFiles
  reportError(report: ClientErrorReport): void
}

/** The part of one member of a team. */
export interface Assignment {
  /** What the model is told to do. */
  order: string
  /** An answer in words may be all that is wanted of this member, whatever the goal asks for. */
  mayEndInWords: boolean
  /** The texts of the skills that were chosen for the goal. */
  skillGuide: string
}

/** A running task with what it works with. What it is asked to do stands in `task.request`. */
export interface TaskRun {
  task: Task
  /** What the cloud service calls it; the goal, where there is none. */
  title?: string
  assignment?: Assignment
  workspacePath?: string
  /** Folders beside the workspace in which the task may write. */
  allowedPaths?: string[]
  /** Where the request's images are stored. */
  visionImagePaths?: string[]
  /** Where its other attached files are stored. */
  attachedPaths?: string[]
  llmProvider: LLMProvider
  toolRegistry: TaskToolRegistry
  services: AgentServices
}
