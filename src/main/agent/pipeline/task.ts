import type { ClientErrorReport } from '../../../shared/hostApi/shell'
import type { LLMProvider } from '../../models/request/types'
import type { HumanDecisionManager } from '../task/decisions'
import type { TaskClassifier } from '../classify/classification'
import type { TaskRunOptions } from '../task/options'
import type { StreamingManager } from '../task/stream'
import type { TaskToolRegistry } from '../task/registryView'
import type { TaskEnding } from '../task/ending'
import type { AgentNodes } from './nodes'

/** What the engine is given by the parts of the program that it doesn't know. */
export interface EngineServices {
  nodes: AgentNodes
  createClassifier(llmProvider: LLMProvider): TaskClassifier
  slots: {
    /** Throws a text for the user when there is no room for a further task. */
    acquire(taskId: string): Promise<void>
    release(taskId: string): Promise<void>
    settle(taskId: string, title: string): Promise<void>
  }
  reportError(report: ClientErrorReport): void
}

/** One run of a task, with all that it works with. */
export interface TaskRun {
  taskId: string
  goal: string
  options: TaskRunOptions
  checkpoint?: unknown
  llmProvider: LLMProvider
  toolRegistry: TaskToolRegistry
  services: EngineServices
  stream: StreamingManager
  decisionMgr: HumanDecisionManager
  signal: AbortSignal
  ending: TaskEnding
}
