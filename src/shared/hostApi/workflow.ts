import type { ResultWith, Subscribe } from '../result'
import type { ModelChoice } from './models'

/** A workflow: nodes, and the edges that define their order. */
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
  /** "start", "end", or the kind of action, such as "condition". */
  type: string
  label: string
  config?: Record<string, unknown>
  /** The variable that stores the node's result. */
  outputKey?: string
  /** Templates by name. The expanded template `q` is stored in the variable "<node id>.q". */
  inputMapping?: Record<string, string>
}

export interface WorkflowEdge {
  id: string
  source: string
  target: string
  /** For an edge after a condition, `label` or `condition` names its branch: "true" or "false". */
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
  /** Finished and skipped nodes. */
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

/** The environment of a run. Defaults to the model that was connected last and the folder that was opened last. */
export interface WorkflowContext {
  model?: ModelChoice
  workspacePath?: string
}

export interface WorkflowApi {
  validate(definition: WorkflowDefinition): Promise<{ valid: boolean; errors: string[] }>
  schedule(
    definition: WorkflowDefinition,
  ): Promise<ResultWith<{ executionOrder: string[]; parallelGroups: string[][] }>>
  /** Resolves as soon as the run has started. */
  execute(
    definition: WorkflowDefinition,
    input?: Record<string, unknown>,
    surroundings?: WorkflowContext,
  ): Promise<ResultWith<{ runId: string; status: WorkflowRun['status'] }>>
  getRun(runId: string): Promise<ResultWith<{ run: WorkflowRun }>>
  listRuns(workflowId?: string): Promise<WorkflowRun[]>
  cancel(runId: string): Promise<{ success: boolean }>
  /** Finishes the running nodes and starts no further ones. */
  pause(runId: string): Promise<{ success: boolean }>
  resume(runId: string): Promise<{ success: boolean }>
  /** Provides the input for the node that has been waiting the longest. */
  provideInput(runId: string, input: unknown): Promise<{ success: boolean }>
  onEvent: Subscribe<[WorkflowEvent]>
}
