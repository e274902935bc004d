import type { StoredToolExecution, TaskCheckpoint } from '../../../../shared/agent/records'
import type { PlanStep, Requirement, ToolExecutionRecord } from '../../../../shared/agent/work'
import { isRecord, type JsonRecord, parseRecord } from '../../../../shared/record'
import type { AgentState } from '../state/AgentState'
import { shortenTexts } from '../../../base/text/shortenTexts'
import { canBeWorkspace } from '../../../workspace/folders/pathRules'

/** What a node knows of its task when it saves; the rest is taken from the task's state. */
export type CheckpointPart = Partial<TaskCheckpoint> & { taskId: string }

/** Whole files and long results stand in the conversation. */
const maxTextLength = 1000

/** The key under which a record is kept. Earlier releases gave it that of its conversation. */
export function checkpointKey(record: unknown): string {
  const { id, taskId } = isRecord(record) ? record : {}
  return String(id || taskId || '')
}

/** The state from which a checkpoint's task goes on; undefined when the record can't be used. */
export function restoreCheckpoint(record: unknown, reply = ''): Partial<AgentState> | undefined {
  if (!isRecord(record) || typeof record.goal !== 'string') return undefined
  const { plan = [], requirements = [], toolExecutions = [], allowedPaths } = record
  if (!isListOf(plan, isPlanStep) || !isListOf(requirements, isRequirement)) return undefined
  return {
    isResumed: true,
    isReply: reply !== '',
    ...openRequirements(requirements, countOf(record.currentRequirementIndex)),
    ...(plan.length > 0 && { plan }),
    ...(record.goal && { goal: record.goal }),
    ...(isListOf(allowedPaths, isText) && { allowedPaths: allowedPaths.filter(canBeWorkspace) }),
    requirementRetryCount: countOf(record.requirementRetryCount),
    toolExecutions: isListOf(toolExecutions, isStoredExecution) ? toolExecutions.map(restoreExecution) : [],
  }
}

/** A task that has been through all of its requirements takes up those that were left undone. */
function openRequirements(
  requirements: Requirement[],
  next: number,
): Pick<AgentState, 'requirements' | 'currentRequirementIndex'> {
  const first = requirements.findIndex(({ status }) => status !== 'done')
  if (next < requirements.length || first < 0) return { requirements, currentRequirementIndex: next }
  return {
    requirements: requirements.map((one) => (one.status === 'done' ? one : { ...one, status: 'pending' })),
    currentRequirementIndex: first,
  }
}

/** All that is needed to go on with the task after a crash. */
export function completeRecord(part: CheckpointPart, state: AgentState): TaskCheckpoint {
  return {
    taskId: part.taskId,
    conversationId: state.conversationId,
    goal: state.goal,
    workspacePath: part.workspacePath ?? state.workspacePath,
    allowedPaths: part.allowedPaths ?? state.allowedPaths,
    // With requirements the loop only sees the steps of the current one.
    plan: state.requirements.length > 0 ? state.plan : (part.plan ?? state.plan),
    requirements: part.requirements ?? state.requirements,
    currentRequirementIndex: part.currentRequirementIndex ?? state.currentRequirementIndex,
    requirementExecuted: part.requirementExecuted ?? state.requirementExecuted,
    requirementRetryCount: part.requirementRetryCount ?? state.requirementRetryCount,
    tokenUsage: part.tokenUsage ?? state.tokenUsage,
    iteration: part.iteration ?? state.iterationCount,
    // The loop only knows the calls of its own run.
    toolExecutions: lasting([...state.toolExecutions.map(storedExecution), ...(part.toolExecutions ?? [])]),
    savedAt: Date.now(),
  }
}

/** Each round stores the whole conversation again, of which little is new: the rest is not even made into text again. */
const lasting = <Entry>(entries: Entry[]): Entry[] => Object.freeze(entries) as Entry[]

/** Each round stores them all again. */
const knownExecutions = new WeakMap<ToolExecutionRecord, StoredToolExecution>()

export function storedExecution(record: ToolExecutionRecord): StoredToolExecution {
  const known = knownExecutions.get(record)
  if (known) return known
  const stored = storedFormOf(record)
  knownExecutions.set(record, stored)
  return stored
}

function storedFormOf(record: ToolExecutionRecord): StoredToolExecution {
  const { name, args, result, success, timestamp, changedFiles, addedFiles, beforeContent } = record
  const { document, isLook, missed, isDeclined, finalCwd, refusedPath } = record
  return {
    name,
    args: JSON.stringify(shortenTexts(args, maxTextLength)),
    result: result.slice(0, maxTextLength),
    success,
    timestamp,
    ...(finalCwd && { finalCwd }),
    ...(changedFiles && { changedFiles }),
    ...(addedFiles && { addedFiles }),
    ...(beforeContent === null && { beforeContent }),
    ...(document && { document }),
    ...(refusedPath && { refusedPath }),
    ...(isLook && { isLook }),
    ...(missed && { missed }),
    ...(isDeclined && { isDeclined }),
  }
}

function restoreExecution(stored: StoredToolExecution): ToolExecutionRecord {
  return { ...stored, args: parseArgs(stored.args), duration: 0, timestamp: countOf(stored.timestamp) }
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

function isMissedChange(value: unknown): boolean {
  return isRecord(value) && (value.files === undefined || isListOf(value.files, isText))
}

function isStoredExecution(value: unknown): value is StoredToolExecution {
  return (
    isRecord(value) &&
    ['name', 'args', 'result'].every((field) => isText(value[field])) &&
    [value.changedFiles, value.addedFiles].every((files) => files === undefined || isListOf(files, isText)) &&
    (value.beforeContent ?? null) === null &&
    (value.missed === undefined || isMissedChange(value.missed))
  )
}
