import type { TurnEnding } from '../../../shared/agent/ending'
import type {
  AgentEvent,
  AgentStep,
  DecisionPrompt,
  FileProgress,
  AgentEventData,
} from '../../../shared/agent/events'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { FileChangeInfo, GeneratedFile, PendingToolApproval } from '../../../shared/agent/work'

/** A change to a file by a task. `resolved` is set when it has been undone. */
export interface TaskFileChange extends FileChangeInfo {
  resolved: boolean
}

/** A task of the agent, as the page shows and stores it. Immutable: every change creates a new object. */
export interface AgentTask {
  id: string
  conversationId?: string
  title: string
  goal: string
  modelId?: string
  /** The roles of the team that works on the task; undefined for a single agent. */
  roleIds?: readonly string[]
  /** Only those roles work that have something to do. */
  onlyNeeded?: boolean
  /** Whether the team pauses before the next role. */
  isHeld?: boolean
  /** The current activity, or one of `END_STATES`. */
  status: string
  statusMessage?: string
  steps: AgentStep[]
  createdAt: number
  updatedAt: number
  /** The duration, once the task has ended. */
  durationMs?: number
  toolCallsCount: number
  error?: string
  /** Whether the last status was an error. The `complete` event that follows needs it. */
  hasFailed?: boolean
  /** Undefined if the task was interrupted, and in records of older versions. */
  ending?: TurnEnding
  result?: string
  /** The model's answer. Unlike `result`, it has no notes from the program. */
  answer?: string
  /** A summary in records of earlier versions. */
  summary?: string
  files?: GeneratedFile[]
  /** The task has changed no file, as far as the program can see every change. */
  hasChangedNothing?: boolean
  generatingFiles?: FileProgress[]
  tokenUsage?: TokenUsage
  /** The length of the conversation in the model's context. */
  contextTokens?: number
  fileChanges?: TaskFileChange[]
  /** Open questions and approvals for the user. Each has its own id. */
  prompts?: DecisionPrompt[]
  approvals?: PendingToolApproval[]
  canSkip?: boolean
  /** The project's own check that is running. */
  check?: AgentEventData['skippable']['check']
  /**
   * Incremented with each change except to streaming text, so
   * that lists of steps are only rendered again when needed.
   */
  shape: number
}

/**
 * "answered": the model replied without changing anything. "waiting": it needs the user's next message.
 * "error" includes unfinished work.
 */
export const END_STATES = ['completed', 'answered', 'waiting', 'error', 'cancelled'] as const
export type EndState = (typeof END_STATES)[number]

export const isOver = <Task extends { status: string }>(task: Task): task is Task & { status: EndState } =>
  (END_STATES as readonly string[]).includes(task.status)

/** Returns whether the task failed or was stopped, so that work may be left. */
export const hasFailedOrStopped = ({ status }: Pick<AgentTask, 'status'>): boolean =>
  status === 'error' || status === 'cancelled'

const stateAfter: Record<TurnEnding['kind'], EndState> = {
  done: 'completed',
  answered: 'answered',
  waiting: 'waiting',
  unfinished: 'error',
}

/** Returns whether the task waits for an answer or approval from the user. */
export const isWaitingForUser = ({ prompts = [], approvals = [] }: AgentTask): boolean =>
  prompts.length + approvals.length > 0

/** Returns what the task asks the user; undefined if nothing is open. */
export const openQuestionOf = ({ prompts = [], approvals = [] }: AgentTask): string | undefined =>
  approvals[0]?.reason ?? prompts[0]?.question

/** Returns the folder in which the task has worked. The user may have chosen it during the task. */
export const folderOf = ({ steps }: AgentTask): string | undefined =>
  steps.find(({ metadata }) => metadata.cwd)?.metadata.cwd

/** Returns the task after an event. */
export function withEvent(task: AgentTask, event: AgentEvent): AgentTask {
  switch (event.type) {
    case 'stream':
      if (!event.data.metadata.isOperation) return updateStreamingStep(task, event.data)
      // Ignore lessons that are recorded after the end of a task: they are meant for later tasks.
      return isOver(task) ? task : addStep(task, event.data)
    case 'step':
      return addStep(task, event.data)
    case 'status_change': {
      const { status, message } = event.data
      if (status !== 'completed' && status !== 'error') return updateTaskStatus(task, status, message)
      // The final status comes with the `complete` event.
      return { ...updateTaskStatus(task, 'outputting', message), hasFailed: status === 'error' }
    }
    case 'skippable':
      return { ...task, check: undefined, ...event.data }
    case 'context':
      return { ...task, ...event.data }
    case 'tool_output':
      return withOutput(task, event.data)
    case 'error':
      return updateTaskStatus(withNewShape(task, { error: event.data.error }), 'error')
    case 'complete': {
      const { result, answer, files, tokenUsage = task.tokenUsage, ending, hasChangedNothing } = event.data
      const end = { result, answer, files, tokenUsage, hasChangedNothing }
      return withEnding(withNewShape(task, end), ending)
    }
    case 'user_prompt': {
      const { prompts = [] } = withoutQuestion(task, event.data.promptId)
      return withNewShape(task, { prompts: [...prompts, event.data] })
    }
    case 'question_closed':
      return withoutQuestion(task, event.data.id)
    case 'file_progress':
      return withNewShape(task, {
        generatingFiles: updateGeneratingFiles(task.generatingFiles ?? [], event.data.files),
      })
    case 'file_change':
      return addFileChange(task, event.data)
    default:
      return task
  }
}

/** Changes the status, unless the task has failed or been stopped. */
export function updateTaskStatus(task: AgentTask, status: string, message?: string): AgentTask {
  if (task.status === 'error' || task.status === 'cancelled') return task
  const statusMessage = message || task.statusMessage
  if (status === task.status) return { ...task, statusMessage }
  const next = withNewShape(task, { status, statusMessage })
  return isOver(next) ? withoutOpenItems(next) : next
}

/**
 * Sets the final status. A task that the user has stopped stays
 * "cancelled". Events of earlier versions have no `ending`.
 */
export function withEnding(task: AgentTask, ending?: TurnEnding): AgentTask {
  if (!ending || task.status === 'cancelled')
    return updateTaskStatus(task, task.hasFailed ? 'error' : 'completed')
  return withoutOpenItems(withNewShape(task, { ending, status: stateAfter[ending.kind] }))
}

/**
 * Removes open questions and unfinished files after a task has ended. Questions about connections stay, because servers
 * and later runs of an automation need the answer.
 */
const withoutOpenItems = (task: AgentTask): AgentTask => ({
  ...task,
  prompts: [],
  approvals: task.approvals?.filter(({ isConnection }) => isConnection),
  generatingFiles: task.generatingFiles?.filter(({ status }) => status === 'done'),
  steps: task.steps.map((step) => (step.metadata.isStreaming ? endedStep(step) : step)),
})

const endedStep = (step: AgentStep): AgentStep => ({
  ...step,
  metadata: { ...step.metadata, isStreaming: false },
})

export function addToolApproval(task: AgentTask, approval: PendingToolApproval): AgentTask {
  const { approvals = [] } = task
  const isKnown = approvals.some(({ approvalId }) => approvalId === approval.approvalId)
  return isKnown ? task : withNewShape(task, { approvals: [...approvals, approval] })
}

export const withoutQuestion = (task: AgentTask, id: string): AgentTask =>
  withNewShape(task, {
    prompts: task.prompts?.filter(({ promptId }) => promptId !== id),
    approvals: task.approvals?.filter(({ approvalId }) => approvalId !== id),
  })

export const resolveFileChange = (task: AgentTask, ...changes: readonly TaskFileChange[]): AgentTask =>
  withNewShape(task, {
    fileChanges: task.fileChanges?.map((each) =>
      changes.includes(each) ? { ...each, resolved: true } : each,
    ),
  })

/** Marks changes that were undone and have been made again. */
export const reopenFileChanges = (task: AgentTask, backupIds: ReadonlySet<string>): AgentTask =>
  withNewShape(task, {
    fileChanges: task.fileChanges?.map((each) =>
      backupIds.has(each.backupId) ? { ...each, resolved: false } : each,
    ),
  })

const withNewShape = (task: AgentTask, fields: Partial<AgentTask>): AgentTask => ({
  ...task,
  ...fields,
  shape: task.shape + 1,
})

/**
 * Adds a step, or replaces the one with the same id and type. A tool's result has the same id as its call.
 */
function addStep(task: AgentTask, step: AgentStep): AgentTask {
  const at = task.steps.findLastIndex(({ id, type }) => id === step.id && type === step.type)
  if (at >= 0) return withNewShape(task, { steps: task.steps.with(at, step) })
  const toolCallsCount = task.toolCallsCount + (step.type === 'tool_call' ? 1 : 0)
  return withNewShape(task, { steps: [...task.steps, step], toolCallsCount })
}

/** Appends streamed text to the step of its group, or starts a new step if others have followed. */
function updateStreamingStep(task: AgentTask, piece: AgentStep): AgentTask {
  const { streamGroupId: group = piece.id, isStreaming = true, isDelta } = piece.metadata
  const isWhole = !isDelta && piece.content !== ''
  const at = task.steps.findLastIndex(
    ({ metadata }, at) =>
      metadata.streamGroupId === group && (metadata.isStreaming || isWhole || at === task.steps.length - 1),
  )
  const open = task.steps[at]
  if (open) {
    const content = isDelta ? open.content + piece.content : piece.content || open.content
    const metadata = { ...open.metadata, isStreaming }
    const steps = task.steps.with(at, { ...open, content, timestamp: piece.timestamp, metadata })
    return { ...task, steps }
  }
  if (!piece.content) return task
  const step = { ...piece, metadata: { ...piece.metadata, streamGroupId: group, isStreaming } }
  return withNewShape(task, { steps: [...task.steps, step] })
}

/**
 * Updates the output of a running tool call. `shape` stays the
 * same, because the call's row observes the output itself.
 */
function withOutput(task: AgentTask, { id, output }: { id: string; output: string }): AgentTask {
  const at = task.steps.findLastIndex((step) => step.id === id && step.type === 'tool_call')
  const call = task.steps[at]
  if (!call) return task
  return { ...task, steps: task.steps.with(at, { ...call, metadata: { ...call.metadata, output } }) }
}

function addFileChange(task: AgentTask, info: FileChangeInfo): AgentTask {
  const change = { ...info, resolved: false }
  const changes = task.fileChanges ?? []
  const at = changes.findIndex(
    ({ toolCallId, filePath, resolved }) =>
      !resolved && toolCallId === info.toolCallId && filePath === info.filePath,
  )
  return withNewShape(task, { fileChanges: at < 0 ? [...changes, change] : changes.with(at, change) })
}

/**
 * Updates the files that are being written. Each event names
 * only some of them, and has a path only for finished ones.
 */
const updateGeneratingFiles = (before: FileProgress[], reported: FileProgress[]): FileProgress[] =>
  reported.reduce(
    (files, file) => [
      ...files.filter(({ path, name }) => (path ? path !== file.path : name !== file.name)),
      file,
    ],
    before,
  )
