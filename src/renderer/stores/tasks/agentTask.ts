import type { TurnEnding } from '../../../shared/agent/ending'
import type { AgentEvent, AgentStep, DecisionPrompt, FileProgress } from '../../../shared/agent/events'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { FileChangeInfo, GeneratedFile, PendingToolApproval } from '../../../shared/agent/work'

/** A file's change by a task; once it is undone it is resolved. */
export interface TaskFileChange extends FileChangeInfo {
  resolved: boolean
}

/** One task of the agent as the page knows and stores it. Never change one in place: make a new record. */
export interface AgentTask {
  id: string
  conversationId?: string
  title: string
  goal: string
  modelId?: string
  /** The team that works on it; absent for a single agent. */
  roleIds?: readonly string[]
  /** Whether the team is to wait before its next role. */
  isHeld?: boolean
  /** What it is about, or one of `END_STATES`. */
  status: string
  statusMessage?: string
  steps: AgentStep[]
  createdAt: number
  updatedAt: number
  /** How long it took, once it has ended. */
  durationMs?: number
  toolCallsCount: number
  error?: string
  /** What its last status said, before `complete` tells its ending. */
  hasFailed?: boolean
  /** Absent where the task broke off, and in records of older versions. */
  ending?: TurnEnding
  result?: string
  /** What the model has answered: the result has facts for the user beside it. */
  answer?: string
  /** Earlier releases had all that was done summed up apart from the result. */
  summary?: string
  files?: GeneratedFile[]
  generatingFiles?: FileProgress[]
  tokenUsage?: TokenUsage
  /** How long its conversation is for the model. */
  contextTokens?: number
  fileChanges?: TaskFileChange[]
  /** Questions and approvals that wait for the user, each with an id of its own. */
  prompts?: DecisionPrompt[]
  approvals?: PendingToolApproval[]
  canSkip?: boolean
  /** Counts the changes of everything but running texts: while it stands, a list of the steps stands too. */
  shape: number
}

/** "answered": with words alone. "waiting": the user's next message is needed. "error" is also work left undone. */
export const END_STATES = ['completed', 'answered', 'waiting', 'error', 'cancelled'] as const
export type EndState = (typeof END_STATES)[number]

export const isOver = <Task extends { status: string }>(task: Task): task is Task & { status: EndState } =>
  (END_STATES as readonly string[]).includes(task.status)

/** Whether it failed or was stopped, with something left to do. */
export const isLeftOpen = ({ status }: Pick<AgentTask, 'status'>): boolean =>
  status === 'error' || status === 'cancelled'

const stateAfter: Record<TurnEnding['kind'], EndState> = {
  done: 'completed',
  answered: 'answered',
  waiting: 'waiting',
  unfinished: 'error',
}

/** It can't go on, or not for long, without the user's word. */
export const asksUser = ({ prompts = [], approvals = [] }: AgentTask): boolean =>
  prompts.length + approvals.length > 0

/** Where a task has worked, which may have been settled by asking. */
export const folderOf = ({ steps }: AgentTask): string | undefined =>
  steps.find(({ metadata }) => metadata.cwd)?.metadata.cwd

/** The task after one of its events. */
export function withEvent(task: AgentTask, event: AgentEvent): AgentTask {
  switch (event.type) {
    case 'stream':
      if (!event.data.metadata.isOperation) return updateStreamingStep(task, event.data)
      // What is learnt from a task after its end is for later ones.
      return isOver(task) ? task : addStep(task, event.data)
    case 'step':
      return addStep(task, event.data)
    case 'status_change': {
      const { status, message } = event.data
      if (status !== 'completed' && status !== 'error') return updateTaskStatus(task, status, message)
      // How the task has ended comes with `complete`.
      return { ...updateTaskStatus(task, 'outputting', message), hasFailed: status === 'error' }
    }
    case 'skippable':
    case 'context':
      return { ...task, ...event.data }
    case 'tool_output':
      return withOutput(task, event.data)
    case 'error':
      return updateTaskStatus(reshaped(task, { error: event.data.error }), 'error')
    case 'complete': {
      const { result, answer, files, tokenUsage = task.tokenUsage, ending } = event.data
      return withEnding(reshaped(task, { result, answer, files, tokenUsage }), ending)
    }
    case 'user_prompt': {
      const { prompts = [] } = withoutQuestion(task, event.data.promptId)
      return reshaped(task, { prompts: [...prompts, event.data] })
    }
    case 'question_closed':
      return withoutQuestion(task, event.data.id)
    case 'file_progress':
      return reshaped(task, {
        generatingFiles: updateGeneratingFiles(task.generatingFiles ?? [], event.data.files),
      })
    case 'file_change':
      return addFileChange(task, event.data)
    default:
      return task
  }
}

/** What failed or was stopped stays so, whatever is said later. */
export function updateTaskStatus(task: AgentTask, status: string, message?: string): AgentTask {
  if (task.status === 'error' || task.status === 'cancelled') return task
  const statusMessage = message || task.statusMessage
  if (status === task.status) return { ...task, statusMessage }
  const next = reshaped(task, { status, statusMessage })
  return isOver(next) ? atRest(next) : next
}

/** A task that the user has stopped stays so, and earlier versions tell no ending. */
export function withEnding(task: AgentTask, ending?: TurnEnding): AgentTask {
  if (!ending || task.status === 'cancelled')
    return updateTaskStatus(task, task.hasFailed ? 'error' : 'completed')
  return atRest(reshaped(task, { ending, status: stateAfter[ending.kind] }))
}

/** Nobody waits for an answer any more, and what was not written by now never will be. */
const atRest = (task: AgentTask): AgentTask => ({
  ...task,
  prompts: [],
  approvals: [],
  generatingFiles: task.generatingFiles?.filter(({ status }) => status === 'done'),
  steps: task.steps.map((step) => (step.metadata.isStreaming ? endedStep(step) : step)),
})

const endedStep = (step: AgentStep): AgentStep => ({
  ...step,
  metadata: { ...step.metadata, isStreaming: false },
})

export const addToolApproval = (task: AgentTask, approval: PendingToolApproval): AgentTask =>
  reshaped(task, { approvals: [...(task.approvals ?? []), approval] })

const withoutQuestion = (task: AgentTask, id: string): AgentTask =>
  reshaped(task, {
    prompts: task.prompts?.filter(({ promptId }) => promptId !== id),
    approvals: task.approvals?.filter(({ approvalId }) => approvalId !== id),
  })

export const resolveFileChange = (task: AgentTask, ...changes: readonly TaskFileChange[]): AgentTask =>
  reshaped(task, {
    fileChanges: task.fileChanges?.map((each) =>
      changes.includes(each) ? { ...each, resolved: true } : each,
    ),
  })

const reshaped = (task: AgentTask, fields: Partial<AgentTask>): AgentTask => ({
  ...task,
  ...fields,
  shape: task.shape + 1,
})

/** A result follows its call under the same id; any other step replaces the one with its id. */
function addStep(task: AgentTask, step: AgentStep): AgentTask {
  const at = task.steps.findLastIndex(({ id, type }) => id === step.id && type === step.type)
  const steps = at < 0 ? [...task.steps, step] : task.steps.with(at, step)
  if (step.type === 'tool_call') return reshaped(task, { steps, toolCallsCount: task.toolCallsCount + 1 })
  return reshaped(task, { steps })
}

/** Texts of one group make one step, until something else comes between them. */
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
  return reshaped(task, { steps: [...task.steps, step] })
}

/** The row of the call follows it by itself. */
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
  return reshaped(task, { fileChanges: at < 0 ? [...changes, change] : changes.with(at, change) })
}

/** Each report tells only of the files that it is about. Their paths are known once they are written. */
const updateGeneratingFiles = (before: FileProgress[], reported: FileProgress[]): FileProgress[] =>
  reported.reduce(
    (files, file) => [
      ...files.filter(({ path, name }) => (path ? path !== file.path : name !== file.name)),
      file,
    ],
    before,
  )
