import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { PlanStep, Requirement, ToolExecutionRecord } from '../../../shared/agent/work'
import type { Unsubscribe } from '../../../shared/result'
import type { LLMMessage } from '../../llm/types'
import { currentTask, pageTaskId } from '../../system/taskContext'
import type { AgentState } from '../state/state'
import { shortenTexts } from '../stream/shorten'
import { pageOf } from './running'

/** What a node knows of its task when it saves; the rest is taken from the task's state. */
export type CheckpointPart = Partial<TaskCheckpoint> & { taskId: string }

interface Source {
  state(): AgentState
  /** The loop is done with its work, but the task has yet to be judged. */
  isToBeCleared: boolean
}

const sources = new Map<string, Source>()

/** From now on checkpoints of this task are completed from its state. */
export function keepCheckpoints(taskId: string, state: () => AgentState): Unsubscribe {
  const source = { state, isToBeCleared: false }
  sources.set(taskId, source)
  return () => {
    if (sources.get(taskId) === source) sources.delete(taskId)
  }
}

/** Hands the page what is needed to go on with the task after a crash. */
export function saveCheckpoint(part: CheckpointPart): void {
  const source = sources.get(part.taskId)
  // A task inside another cannot be resumed by itself.
  if (!source || pageTaskId(part.taskId) !== part.taskId) return
  source.isToBeCleared = false
  try {
    pageOf(part.taskId)?.send('agent', 'onCheckpointSave', completeRecord(part, source.state()))
  } catch (error) {
    console.warn('[Checkpoint] 保存断点失败:', error)
  }
}

/** While a task runs, its checkpoint is only marked: it may be needed until the task's end is known. */
export function clearCheckpoint(key: string): void {
  const task = currentTask()
  const source = task && sources.get(task.taskId)
  if (source) source.isToBeCleared = true
  else if (task) pageOf(task.taskId)?.send('agent', 'onCheckpointClear', key || task.taskId)
}

/** After finalize: finished work needs no checkpoint, nor does work that the loop has given up. */
export function settleCheckpoint(taskId: string, isCompleted: boolean): void {
  const source = sources.get(taskId)
  if (!source || pageTaskId(taskId) !== taskId) return
  if (isCompleted || source.isToBeCleared)
    pageOf(taskId)?.send('agent', 'onCheckpointClear', source.state().conversationId || taskId)
}

/** The state of a checkpoint's task as far as it can go on; nothing when the record can't be used. */
export function restoreCheckpoint(record: unknown): Partial<AgentState> | undefined {
  if (!isRecord(record)) return undefined
  const { messages, plan = [], requirements = [], toolExecutions = [] } = record
  if (!isListOf(messages, isMessage) || messages.length === 0) return undefined
  if (!isListOf(plan, isPlanStep) || !isListOf(requirements, isRequirement)) return undefined
  const open = plan.findIndex((step) => step.status !== 'done')
  return {
    messages,
    requirements,
    ...(plan.length > 0 && { plan, currentStepIndex: open < 0 ? plan.length : open }),
    ...(typeof record.goal === 'string' && record.goal && { goal: record.goal }),
    ...(typeof record.category === 'string' && record.category && { category: record.category }),
    currentRequirementIndex: countOf(record.currentRequirementIndex),
    requirementRetryCount: countOf(record.requirementRetryCount),
    toolExecutions: isListOf(toolExecutions, isStoredExecution) ? toolExecutions.map(restoreExecution) : [],
  }
}

type StoredExecution = TaskCheckpoint['toolExecutions'][number]

const longestText = 4000

function completeRecord(part: CheckpointPart, state: AgentState): TaskCheckpoint {
  return {
    taskId: part.taskId,
    conversationId: state.conversationId,
    goal: state.goal,
    workspacePath: state.workspacePath,
    category: state.category,
    messages: ((part.messages as LLMMessage[] | undefined) ?? state.messages).map(storedMessage),
    // With requirements the loop only sees the steps of the current one.
    plan: state.requirements.length > 0 ? state.plan : (part.plan ?? state.plan),
    requirements: part.requirements ?? state.requirements,
    currentRequirementIndex: part.currentRequirementIndex ?? state.currentRequirementIndex,
    requirementExecuted: part.requirementExecuted ?? state.requirementExecuted,
    requirementRetryCount: part.requirementRetryCount ?? state.requirementRetryCount,
    tokenUsage: part.tokenUsage ?? state.tokenUsage,
    iteration: part.iteration ?? state.iterationCount,
    toolExecutions: executionsOf(part, state).map(shortened),
    savedAt: Date.now(),
  }
}

/** The loop only knows the calls of its own run; the execute node, which also names requirements, knows all. */
function executionsOf(part: CheckpointPart, state: AgentState): StoredExecution[] {
  if (part.requirements && part.toolExecutions) return part.toolExecutions
  return [...state.toolExecutions.map(storedExecution), ...(part.toolExecutions ?? [])]
}

/** Without images, and without the tail of long results: what they showed can be read again. */
function storedMessage(whole: LLMMessage): LLMMessage {
  const { contentBlocks: _, ...message } = whole
  if (typeof message.content !== 'string')
    return { ...message, content: message.content.filter((block) => block.type === 'text') }
  return message.role === 'tool'
    ? { ...message, content: shortenTexts(message.content, longestText) }
    : message
}

function storedExecution({ name, args, result, success }: ToolExecutionRecord): StoredExecution {
  return { name, args: JSON.stringify(shortenTexts(args, longestText)), result, success }
}

/** Whole files that were read or written are on the disk; a record needs only to say which. */
function shortened(execution: StoredExecution): StoredExecution {
  const { args, result } = execution
  return {
    ...execution,
    args: args.length > longestText ? JSON.stringify(shortenTexts(parseArgs(args), longestText)) : args,
    result: result.slice(0, longestText),
  }
}

function restoreExecution({ name, args, result, success }: StoredExecution): ToolExecutionRecord {
  return { name, args: parseArgs(args), result, success, duration: 0, timestamp: 0 }
}

function parseArgs(text: string): Record<string, unknown> {
  try {
    const args: unknown = JSON.parse(text)
    return isRecord(args) ? args : {}
  } catch {
    return {} // a call whose arguments were no JSON
  }
}

function countOf(value: unknown): number {
  return Number.isInteger(value) && Number(value) > 0 ? Number(value) : 0
}

function isListOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): value is Item[] {
  return Array.isArray(value) && value.every(isItem)
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function isMessage(value: unknown): value is LLMMessage {
  if (!isRecord(value)) return false
  const hasRole = ['system', 'user', 'assistant', 'tool'].includes(String(value.role))
  return hasRole && (typeof value.content === 'string' || Array.isArray(value.content))
}

function isPlanStep(value: unknown): value is PlanStep {
  return isRecord(value) && typeof value.description === 'string' && typeof value.status === 'string'
}

function isRequirement(value: unknown): value is Requirement {
  return (
    isRecord(value) &&
    ['title', 'description', 'status'].every((field) => typeof value[field] === 'string') &&
    Array.isArray(value.dependencies)
  )
}

function isStoredExecution(value: unknown): value is StoredExecution {
  return isRecord(value) && ['name', 'args', 'result'].every((field) => typeof value[field] === 'string')
}
