import type { StoredToolExecution, TaskCheckpoint } from '../../../../shared/agent/records'
import type { PlanStep, Requirement, ToolExecutionRecord } from '../../../../shared/agent/work'
import { isRecord, type JsonRecord, parseRecord } from '../../../../shared/record'
import type { AgentState } from '../state/AgentState'
import { shortenTexts } from '../../../base/text/shortenTexts'
import { canBeWorkspace } from '../../../workspace/folders/pathRules'

/** Longer texts are cut, because the stored conversation contains them completely. */
const maxTextLength = 1000

/** Returns the key of a stored checkpoint. In records of earlier versions it is the conversation's id. */
export function checkpointKey(record: unknown): string {
  const { id, taskId } = isRecord(record) ? record : {}
  return String(id || taskId || '')
}

/** Returns the state from which a task can resume, or undefined if the record is invalid. */
export function restoreCheckpoint(record: unknown, reply = ''): Partial<AgentState> | undefined {
  if (!isRecord(record) || typeof record.goal !== 'string') return undefined
  const { plan = [], requirements = [], toolExecutions = [], allowedPaths } = record
  if (!isListOf(plan, isPlanStep) || !isListOf(requirements, isRequirement)) return undefined
  return {
    isResumed: true,
    isReply: reply !== '',
    ...openRequirements(requirements, countOf(record.currentRequirementIndex)),
    ...(record.awaitsApproval === true && { startNode: 'analyze', planApproved: false }),
    ...(plan.length > 0 && { plan }),
    ...(record.goal && { goal: record.goal }),
    ...(isListOf(allowedPaths, isText) && { allowedPaths: allowedPaths.filter(canBeWorkspace) }),
    toolExecutions: isListOf(toolExecutions, isStoredExecution) ? toolExecutions.map(restoreExecution) : [],
  }
}

/**
 * Returns the requirements and the index to resume at. If the task had reached the end, the unfinished requirements are
 * started again.
 */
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

/** Returns the record from which a task in this state can resume. */
export function checkpointOf(state: AgentState): TaskCheckpoint {
  const toolExecutions = state.toolExecutions.map(storedExecution)
  return {
    taskId: state.taskId,
    conversationId: state.conversationId,
    goal: state.goal,
    workspacePath: state.workspacePath,
    allowedPaths: state.allowedPaths,
    plan: state.plan,
    requirements: state.requirements,
    ...(!state.planApproved && { awaitsApproval: true }),
    currentRequirementIndex: state.currentRequirementIndex,
    // The record storage remembers the JSON of the entries of frozen lists, so each round only serializes new calls.
    toolExecutions: Object.freeze(toolExecutions) as StoredToolExecution[],
    ...(state.rolesLeft.length > 0 && { roleIds: state.rolesLeft }),
    savedAt: Date.now(),
  }
}

/** Caches the stored form of each call, because every round stores all calls again. */
const knownExecutions = new WeakMap<ToolExecutionRecord, StoredToolExecution>()

function storedExecution(record: ToolExecutionRecord): StoredToolExecution {
  const known = knownExecutions.get(record)
  if (known) return known
  const stored = toStored(record)
  knownExecutions.set(record, stored)
  return stored
}

function toStored(record: ToolExecutionRecord): StoredToolExecution {
  const { name, args, result, success, timestamp, changedFiles, addedFiles, beforeContent } = record
  const { movedFiles, changeIds, documents, ran, hidesFailure, isLook, missed, isDeclined, unanswered } =
    record
  const { finalCwd, refusedPath } = record
  return {
    name,
    args: JSON.stringify(shortenTexts(args, maxTextLength)),
    result: result.slice(0, maxTextLength),
    success,
    timestamp,
    ...(finalCwd && { finalCwd }),
    ...(changedFiles && { changedFiles }),
    ...(addedFiles && { addedFiles }),
    ...(movedFiles && { movedFiles }),
    ...(changeIds && { changeIds }),
    ...(beforeContent === null && { beforeContent }),
    ...(documents && { documents }),
    ...(refusedPath && { refusedPath }),
    ...(ran && { ran }),
    ...(hidesFailure && { hidesFailure }),
    ...(isLook && { isLook }),
    ...(missed && { missed }),
    ...(isDeclined && { isDeclined }),
    ...(unanswered && { unanswered }),
  }
}

function restoreExecution(stored: StoredToolExecution): ToolExecutionRecord {
  return { ...stored, args: parseArgs(stored.args), duration: 0, timestamp: countOf(stored.timestamp) }
}

/** Returns an empty object if the arguments weren't valid JSON. */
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
    [value.changedFiles, value.addedFiles, value.movedFiles, value.changeIds, value.documents].every(
      (files) => files === undefined || isListOf(files, isText),
    ) &&
    (value.unanswered === undefined ||
      (isRecord(value.unanswered) && isListOf(value.unanswered.deletes, isText))) &&
    (value.beforeContent ?? null) === null &&
    (value.missed === undefined || isMissedChange(value.missed))
  )
}
