import type { TurnEnding } from '../../../../shared/agent/ending'
import type { AgentStep } from '../../../../shared/agent/events'
import { addUsage, noUsage, type TokenUsage } from '../../../../shared/agent/usage'
import type {
  GateResult,
  GeneratedFile,
  PlanStep,
  Requirement,
  ToolExecutionRecord,
} from '../../../../shared/agent/work'
import { defaultModel } from '../../../../shared/models/modelMenu'
import type { LLMMessage } from '../../../models/request/types'
import { type AcceptedRequest, emptyRequest } from '../AcceptedRequest'

/** How a task works with its model and tools. Never holds a key or an address. */
export interface AgentConfig {
  /** Rounds of the tool loop in the whole task; 0 for no limit. */
  maxIterations: number
  modelId: string
  temperature: number
  maxTokens: number
  /** The highest level of tools that run unasked. */
  autoApproveLevel: 'low' | 'medium' | 'high'
  maxBudgetUsd?: number
  maxTotalTokens?: number
}

const DEFAULT_AGENT_CONFIG: Readonly<AgentConfig> = {
  maxIterations: 0,
  modelId: defaultModel,
  temperature: 0.7,
  maxTokens: 393_216,
  autoApproveLevel: 'high',
}

type AgentStatus = 'idle' | 'planning' | 'executing' | 'completed' | 'failed' | 'cancelled' | 'error'
type OverallStatus = 'in-progress' | 'blocked' | 'deploy-ready' | 'deployed'

/** All that the nodes of the pipeline graph know of a task. */
export interface AgentState {
  taskId: string
  /** All settings of the task. */
  request: AcceptedRequest
  /** That of the request, or of the task that is continued. */
  goal: string
  workspacePath: string
  allowedPaths: string[]
  conversationId: string
  config: AgentConfig
  messages: LLMMessage[]
  /** What a member of a team is told to do, in place of the goal. */
  order: string
  /** What the skills say that were chosen for the goal. */
  skillGuide: string
  visionImagePaths: string[]
  visionDesignSpec: string
  /** The node to begin with. In the mode 规划 the goal is analysed first. */
  startNode: 'analyze' | 'execute'
  /** Words are enough, though the goal asks for a change. */
  mayEndInWords: boolean
  /** The execute node changes these very records; they must never be cloned on the way. */
  plan: PlanStep[]
  steps: AgentStep[]
  generatedFiles: GeneratedFile[]
  toolExecutions: ToolExecutionRecord[]
  finalResult: string
  /** Absent until the task has ended. */
  ending?: TurnEnding
  error: string
  tokenUsage: TokenUsage
  iterationCount: number
  /** Rounds that the tool loop has taken so far. */
  roundsTaken: number
  status: AgentStatus
  requirements: Requirement[]
  understanding: string
  executeRetryCount: number
  maxExecuteRetries: number
  /** How many calls there were when the model was last told what the checks have found, and what it had answered by then. */
  callsWhenTold: number
  answerWhenTold: string
  /** Otherwise the user is asked before the plan is carried out. */
  planApproved: boolean
  /** What the program tells a model once a turn, and has told. */
  told: readonly string[]
  /** Why the program has ended the model's work, in a sentence for the user; empty when the model did. */
  stop: string
  /** The task continues one that was cut off or waited for the user. */
  isResumed: boolean
  /** The turn began with the user's reply to a task that waited for it. */
  isReply: boolean
  overallStatus: OverallStatus
  gateResults: Record<string, GateResult>
  targetPriority: string
  verificationReport: string
  verifiedDone: boolean
  currentRequirementIndex: number
  requirementExecuted: boolean
  requirementVerified: boolean
  requirementRetryCount: number
  maxRequirementRetries: number
  humanInterventionAction: '' | 'retry' | 'skip' | 'guide' | 'abort'
  humanInterventionGuidance: string
  /** Milliseconds. */
  taskStartedAt: number
}

/** The state before anything is known of a task. */
export function emptyState(): AgentState {
  return {
    taskId: '',
    request: emptyRequest,
    goal: '',
    workspacePath: '',
    allowedPaths: [],
    conversationId: '',
    config: { ...DEFAULT_AGENT_CONFIG },
    messages: [],
    order: '',
    skillGuide: '',
    visionImagePaths: [],
    visionDesignSpec: '',
    startNode: 'execute',
    mayEndInWords: false,
    plan: [],
    steps: [],
    generatedFiles: [],
    toolExecutions: [],
    finalResult: '',
    error: '',
    tokenUsage: { ...noUsage },
    iterationCount: 0,
    roundsTaken: 0,
    status: 'idle',
    requirements: [],
    understanding: '',
    executeRetryCount: 0,
    maxExecuteRetries: 2,
    callsWhenTold: 0,
    answerWhenTold: '',
    planApproved: true,
    told: [],
    stop: '',
    isResumed: false,
    isReply: false,
    overallStatus: 'in-progress',
    gateResults: {},
    targetPriority: '',
    verificationReport: '',
    verifiedDone: false,
    currentRequirementIndex: 0,
    requirementExecuted: false,
    requirementVerified: false,
    requirementRetryCount: 0,
    maxRequirementRetries: 2,
    humanInterventionAction: '',
    humanInterventionGuidance: '',
    taskStartedAt: 0,
  }
}

export const roundsLeft = ({ config, roundsTaken }: AgentState): number =>
  config.maxIterations > 0 ? config.maxIterations - roundsTaken : Infinity

/** What a node has changed. */
export interface StateUpdate extends Partial<AgentState> {
  /** A shorter form of the conversation until now, which takes its place; `messages` come after it. */
  compacted?: LLMMessage[]
}

/** The state with what a node has changed. An update that leaves a field undefined does not speak of it. */
export function mergeState(state: AgentState, { compacted, ...update }: StateUpdate): AgentState {
  const changes = Object.entries(update).filter(([, value]) => value !== undefined)
  return {
    ...state,
    ...(Object.fromEntries(changes) as Partial<AgentState>),
    messages: append(compacted ?? state.messages, update.messages),
    steps: append(state.steps, update.steps),
    generatedFiles: append(state.generatedFiles, update.generatedFiles),
    toolExecutions: append(state.toolExecutions, update.toolExecutions),
    plan: update.plan?.length ? update.plan : state.plan,
    tokenUsage: update.tokenUsage ? addUsage(state.tokenUsage, update.tokenUsage) : state.tokenUsage,
  }
}

function append<Item>(list: Item[], added: Item[] = []): Item[] {
  return added.length > 0 ? [...list, ...added] : list
}
