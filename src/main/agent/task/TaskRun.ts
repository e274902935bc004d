import type { ClientErrorReport } from '../../../shared/hostApi/shell'
import type { LLMProvider } from '../../models/request/types'
import type { TaskRunOptions } from './TaskRunOptions'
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

/** What a running task is to do, and what it works with. */
export interface TaskRun {
  task: Task
  goal: string
  /** What the cloud service calls it; the goal, where there is none. */
  title?: string
  options: TaskRunOptions
  /** The page's record of a task that a crash has cut off. */
  checkpoint?: unknown
  /** What the user has replied to the checkpoint's task. */
  reply?: string
  llmProvider: LLMProvider
  toolRegistry: TaskToolRegistry
  services: AgentServices
}
