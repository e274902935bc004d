import type { TurnEnding } from '../../../../shared/agent/ending'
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

/** Settings for the model and the tools of a task. Contains no API key and no address. */
export interface AgentConfig {
  /** The maximum number of tool loop rounds in the whole task; 0 for no limit. */
  maxIterations: number
  modelId: string
  /** Undefined unless the user has set it: some models accept only their own. */
  temperature?: number
  /** Whether tools that write or run something may do so without asking the user. */
  autoApproveTools: boolean
}

const DEFAULT_AGENT_CONFIG: Readonly<AgentConfig> = {
  maxIterations: 0,
  modelId: defaultModel,
  autoApproveTools: true,
}

/** The state of a task that the nodes of the pipeline share. */
export interface AgentState {
  taskId: string
  /** All settings of the task. */
  request: AcceptedRequest
  /** The goal of the request, or that of the continued task. */
  goal: string
  workspacePath: string
  allowedPaths: string[]
  conversationId: string
  config: AgentConfig
  messages: LLMMessage[]
  /** Tells the model its role in a team; empty for a single agent. */
  rolePrompt: string
  /** The list of available skills for the prompt. */
  skillGuide: string
  visionImagePaths: string[]
  visionDesignSpec: string
  /** The first node. In planning mode (规划) the goal is analyzed first. */
  startNode: 'analyze' | 'execute'
  /** Whether an answer alone is enough, even if the goal asks for changes. */
  mayOnlyAnswer: boolean
  /** The ids of the team's roles that haven't ended. */
  rolesLeft: readonly string[]
  /** The ids of the roles that continue the work. It is judged only once none is left. */
  rolesAfter: readonly string[]
  /** The steps of all requirements, or a single step for a goal that wasn't split. */
  plan: PlanStep[]
  generatedFiles: GeneratedFile[]
  toolExecutions: ToolExecutionRecord[]
  finalResult: string
  /** Undefined until the task has ended. */
  ending?: TurnEnding
  tokenUsage: TokenUsage
  iterationCount: number
  /** The number of rounds of the tool loop so far. */
  roundsTaken: number
  requirements: Requirement[]
  understanding: string
  executeRetryCount: number
  /** Whether the model has to repair failed checks before the task can end. */
  mustRepair: boolean
  /** The number of calls, and the model's answer, at the time when failed checks were last sent to the model. */
  callsAtLastReport: number
  answerAtLastReport: string
  /** If false, the user is asked to approve the plan. */
  planApproved: boolean
  /** Hints that the model has already been given in this turn. Each is given only once. */
  givenHints: readonly string[]
  /**
   * The reason why the program has stopped the model, as a sentence for the user; empty if the model ended by itself.
   */
  stop: string
  /** Whether the task continues one that was interrupted or waited for the user. */
  isResumed: boolean
  /** The turns directly before this one that were stopped or have failed: this one continues their work. */
  stoppedTasks: readonly string[]
  /** Whether the turn began with the user's reply to a waiting task. */
  isReply: boolean
  gateResults: Record<string, GateResult>
  verificationReport: string
  /** Whether the same checks fail as in the report before, and the model has changed no source since. */
  isReportKnown: boolean
  /** Whether the user wants to leave the failed checks as they are. */
  isFailureAccepted: boolean
  /** Whether the project's checks have run and passed. */
  verifiedDone: boolean
  /** Whether a fresh request has reviewed the changes, which happens at most once. */
  isReviewed: boolean
  /** The next requirement to work on. Once none is left, the changes of all are checked together. */
  currentRequirementIndex: number
  humanInterventionAction: '' | 'guide' | 'abort'
  humanInterventionGuidance: string
  /** In milliseconds since 1970. */
  taskStartedAt: number
}

/** Returns the initial state with default values. */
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
    rolePrompt: '',
    skillGuide: '',
    visionImagePaths: [],
    visionDesignSpec: '',
    startNode: 'execute',
    mayOnlyAnswer: false,
    rolesLeft: [],
    rolesAfter: [],
    plan: [],
    generatedFiles: [],
    toolExecutions: [],
    finalResult: '',
    tokenUsage: { ...noUsage },
    iterationCount: 0,
    roundsTaken: 0,
    requirements: [],
    understanding: '',
    executeRetryCount: 0,
    mustRepair: false,
    callsAtLastReport: 0,
    answerAtLastReport: '',
    planApproved: true,
    givenHints: [],
    stop: '',
    isResumed: false,
    stoppedTasks: [],
    isReply: false,
    gateResults: {},
    verificationReport: '',
    isReportKnown: false,
    isFailureAccepted: false,
    verifiedDone: false,
    isReviewed: false,
    currentRequirementIndex: 0,
    humanInterventionAction: '',
    humanInterventionGuidance: '',
    taskStartedAt: 0,
  }
}

/** Whether another role of the team continues the work. */
export const hasSuccessor = ({ rolesAfter }: Pick<AgentState, 'rolesAfter'>): boolean => rolesAfter.length > 0

export const roundsLeft = ({ config, roundsTaken }: AgentState): number =>
  config.maxIterations > 0 ? config.maxIterations - roundsTaken : Infinity

/** The fields that a node has changed. */
export interface StateUpdate extends Partial<AgentState> {
  /** A summary that replaces the conversation so far; `messages` are appended to it. */
  compacted?: LLMMessage[]
}

/** Merges an update into the state. Fields that are undefined are ignored. */
export function mergeState(state: AgentState, { compacted, ...update }: StateUpdate): AgentState {
  const changes = Object.entries(update).filter(([, value]) => value !== undefined)
  return {
    ...state,
    ...(Object.fromEntries(changes) as Partial<AgentState>),
    messages: append(compacted ?? state.messages, update.messages),
    generatedFiles: append(state.generatedFiles, update.generatedFiles),
    toolExecutions: append(state.toolExecutions, update.toolExecutions),
    plan: update.plan?.length ? update.plan : state.plan,
    tokenUsage: update.tokenUsage ? addUsage(state.tokenUsage, update.tokenUsage) : state.tokenUsage,
  }
}

function append<Item>(list: Item[], added: Item[] = []): Item[] {
  return added.length > 0 ? [...list, ...added] : list
}
