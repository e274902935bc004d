import type { AnswerWith, Subscribe } from '../result'
import type { ModelChoice } from './models'

/** What is done, and in which order: nodes, and the edges that lead from one to the next. */
export interface WorkflowDefinition {
  id: string
  name: string
  nodes: WorkflowNode[]
  edges: WorkflowEdge[]
  entryNodeId: string
  variables?: Record<string, unknown>
}

export interface WorkflowNode {
  id: string
  /** "start", "end", or what it does, such as "condition". */
  type: string
  label: string
  config?: Record<string, unknown>
  /** The variable that receives what comes out of it. */
  outputKey?: string
  /** Templates by name. What becomes of that of `q` is kept in the variable "<node id>.q". */
  inputMapping?: Record<string, string>
}

export interface WorkflowEdge {
  id: string
  source: string
  target: string
  /** After a condition, the branch that leads this way ("true" or "false") stands in one of these. */
  label?: string
  condition?: string
}

export interface WorkflowNodeState {
  status: 'pending' | 'running' | 'completed' | 'failed' | 'skipped'
  retryCount: 0
  startedAt?: string
  completedAt?: string
  result?: unknown
  error?: string
}

export interface WorkflowRun {
  id: string
  workflowId: string
  workflowName: string
  status: 'running' | 'paused' | 'completed' | 'failed' | 'cancelled'
  /** By node id. Start and end nodes stay "pending". */
  nodeStates: Record<string, WorkflowNodeState>
  variables: Record<string, unknown>
  input: Record<string, unknown>
  startedAt: string
  completedAt?: string
  executionQueue: string[]
  /** Finished and skipped ones. */
  completedNodes: string[]
  retryCount: 0
  maxRetries: 3
  error?: string
}

type WorkflowEventType =
  | 'run_start'
  | 'run_complete'
  | 'run_failed'
  | 'node_start'
  | 'node_complete'
  | 'node_failed'
  | 'variable_changed'
  | 'human_input_request'
  | 'human_input_received'

export interface WorkflowEvent {
  type: WorkflowEventType
  runId: string
  workflowId: string
  nodeId?: string
  timestamp: string
  data?: unknown
}

/** What a run works with; without them the model that was connected last, and the folder that was opened last. */
export interface WorkflowSurroundings {
  model?: ModelChoice
  workspacePath?: string
}

export interface WorkflowApi {
  validate(definition: WorkflowDefinition): Promise<{ valid: boolean; errors: string[] }>
  schedule(
    definition: WorkflowDefinition,
  ): Promise<AnswerWith<{ executionOrder: string[]; parallelGroups: string[][] }>>
  /** Answers as soon as the run has begun. */
  execute(
    definition: WorkflowDefinition,
    input?: Record<string, unknown>,
    surroundings?: WorkflowSurroundings,
  ): Promise<AnswerWith<{ runId: string; status: WorkflowRun['status'] }>>
  getRun(runId: string): Promise<AnswerWith<{ run: WorkflowRun }>>
  listRuns(workflowId?: string): Promise<WorkflowRun[]>
  cancel(runId: string): Promise<{ success: boolean }>
  /** What is under way is finished, nothing further begins. */
  pause(runId: string): Promise<{ success: boolean }>
  resume(runId: string): Promise<{ success: boolean }>
  /** Answers the node of the run that has waited longest. */
  provideInput(runId: string, input: unknown): Promise<{ success: boolean }>
  onEvent: Subscribe<[WorkflowEvent]>
}
