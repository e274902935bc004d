import type { StoredToolExecution, TaskCheckpoint } from '../../../../shared/agent/records'
import type { PlanStep, Requirement, ToolExecutionRecord } from '../../../../shared/agent/work'
import { isRecord, type JsonRecord, parseRecord } from '../../../../shared/record'
import type { LLMMessage } from '../../../models/request/types'
import type { AgentState } from '../state/AgentState'
import { shortenTexts } from '../../../base/text/shortenTexts'

/** What a node knows of its task when it saves; the rest is taken from the task's state. */
export type CheckpointPart = Partial<TaskCheckpoint> & { taskId: string }

/** Whole files and long results can be read again; the latest are kept well enough to go on from them. */
const maxRecentTextLength = 4000
const maxTextLength = 1000
const recentMessages = 20

/** The key under which the page keeps a record: its conversation, else its task. */
export function checkpointKey(record: unknown): string {
  const { conversationId, taskId } = isRecord(record) ? record : {}
  return String(conversationId || taskId || '')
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

/** All that is needed to go on with the task after a crash. */
export function completeRecord(part: CheckpointPart, state: AgentState): TaskCheckpoint {
  return {
    taskId: part.taskId,
    conversationId: state.conversationId,
    goal: state.goal,
    workspacePath: state.workspacePath,
    category: state.category,
    messages: storedMessages((part.messages as LLMMessage[] | undefined) ?? state.messages),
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
function executionsOf(part: CheckpointPart, state: AgentState): StoredToolExecution[] {
  if (part.requirements && part.toolExecutions) return part.toolExecutions
  return [...state.toolExecutions.map(storedExecution), ...(part.toolExecutions ?? [])]
}

function storedMessages(messages: LLMMessage[]): LLMMessage[] {
  const recent = messages.length - recentMessages
  return messages.map((message, at) =>
    storedMessage(message, at < recent ? maxTextLength : maxRecentTextLength),
  )
}

/** Without images, and without the tail of long results. */
function storedMessage(whole: LLMMessage, longestResult: number): LLMMessage {
  const { contentBlocks: _, ...message } = whole
  if (typeof message.content !== 'string')
    return { ...message, content: message.content.filter((block) => block.type === 'text') }
  return message.role === 'tool'
    ? { ...message, content: shortenTexts(message.content, longestResult) }
    : message
}

export function storedExecution(record: ToolExecutionRecord): StoredToolExecution {
  const { name, args, result, success, changedFiles, document, missed } = record
  return {
    name,
    args: JSON.stringify(shortenTexts(args, maxTextLength)),
    result,
    success,
    ...(changedFiles && { changedFiles }),
    ...(document && { document }),
    ...(missed && { missed }),
  }
}

function shortened(execution: StoredToolExecution): StoredToolExecution {
  const { args, result } = execution
  return {
    ...execution,
    args: args.length > maxTextLength ? JSON.stringify(shortenTexts(parseArgs(args), maxTextLength)) : args,
    result: result.slice(0, maxTextLength),
  }
}

function restoreExecution(stored: StoredToolExecution): ToolExecutionRecord {
  return { ...stored, args: parseArgs(stored.args), duration: 0, timestamp: 0 }
}

/** Empty for a call whose arguments were no JSON. */
function parseArgs(text: string): JsonRecord {
  return parseRecord(text) ?? {}
}

function countOf(value: unknown): number {
  return Number.isInteger(value) && Number(value) > 0 ? Number(value) : 0
}

function isListOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): value is Item[] {
  return Array.isArray(value) && value.every(isItem)
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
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

function isStoredExecution(value: unknown): value is StoredToolExecution {
  return (
    isRecord(value) &&
    ['name', 'args', 'result'].every((field) => isText(value[field])) &&
    [value.changedFiles, value.missed].every((files) => files === undefined || isListOf(files, isText))
  )
}
