import type { ChatMessage } from '../../../shared/conversation'
import type { AgentEvent } from '../../../shared/agent/events'
import { undoLimitMs } from '../../../shared/agent/undoLimitMs'
import type { FileChangeInfo } from '../../../shared/agent/work'
import type { StoredRecord } from '../../../shared/hostApi/database'
import { countUsage, recordUsage } from '../recordUsage'
import { claimTask, releaseTask } from './taskOwner'
import { restoreFromEvents } from './restoreFromEvents'
import { isOver, withEvent, updateTaskStatus, type AgentTask, type TaskFileChange } from './agentTask'

const INTERRUPTED = '程序退出时，这个任务还没有完成'
export const wasInterrupted = ({ error }: AgentTask): boolean => error === INTERRUPTED

/** Ids of the streamed texts that were read from stored events, by task. */
const readPieces = new Map<string, Set<string>>()

/** Returns whether an event was already read from storage. That happens after the page has been reloaded. */
export const isDuplicate = ({ type, taskId, data }: AgentEvent): boolean =>
  type === 'stream' && (readPieces.get(taskId)?.has(data.id) ?? false)

/** Creates a task from its message in the conversation, if there is no answer yet. */
export function unansweredTask(message: ChatMessage, conversationId: string): AgentTask | undefined {
  const { agentPhaseData, content, timestamp } = message
  if (!agentPhaseData || content) return undefined
  const { taskId: id, goal, status, error } = agentPhaseData
  const times = { createdAt: timestamp, updatedAt: timestamp }
  return fromRecord({ ...times, id, conversationId, title: goal, goal, status, error })
}

/**
 * Reads a stored task. If it had not ended when it was stored, its state is
 * restored from its events. `unstored` is used if the program was closed
 * before the task was stored. A task of another window continues there.
 */
export async function readTask(id: string, unstored?: AgentTask): Promise<AgentTask | undefined> {
  const record = await hostApi.database.findById('agent_tasks', id)
  const stored = record ? fromRecord(record) : unstored
  if (stored?.status === 'cancelled') return withLateChanges(stored)
  if (!stored || isOver(stored)) return stored
  const isOurs = await claimTask(id)
  // Must come first, because a task may end while its events are read.
  const { taskIds } = await hostApi.agent.listRunning()
  const { events } = await hostApi.agent.trajectory.load(id)
  const restored = restoreFromEvents(stored, events)
  if (isOver(restored)) {
    if (!isOurs) return restored
    if (restored.tokenUsage) countUsage(restored.tokenUsage)
    return storeRestored(restored)
  }
  if (isOurs && !taskIds.includes(id)) {
    recordUsage(restored) // the main process records it only when a task ends
    return storeRestored(updateTaskStatus({ ...restored, error: INTERRUPTED }, 'error'))
  }
  readPieces.set(id, new Set(events.flatMap(({ type, data }) => (type === 'stream' ? data.id : []))))
  return restored
}

/**
 * Adds the changes of a stopped command. They are only known
 * after the task was stopped, when the page may have been closed.
 */
async function withLateChanges(task: AgentTask): Promise<AgentTask> {
  const { events } = await hostApi.agent.trajectory.load(task.id)
  const isKnown = ({ toolCallId, filePath }: FileChangeInfo) =>
    task.fileChanges?.some((change) => change.toolCallId === toolCallId && change.filePath === filePath)
  const late = events.filter((event) => event.type === 'file_change' && !isKnown(event.data))
  return late.length > 0 ? storeRestored(late.reduce(withEvent, task)) : task
}

/** Stores a restored task, because its events are deleted later. */
function storeRestored(task: AgentTask): AgentTask {
  releaseTask(task.id)
  hostApi.database.update('agent_tasks', task.id, { ...task }).catch(() => {})
  return task
}

/** Creates a task from a stored record. The record store replaces the times with ISO strings. */
function fromRecord(record: StoredRecord): AgentTask {
  const task = record as Partial<AgentTask> & { id: string }
  const time = (value: unknown) => new Date(value as string | number).getTime() || 0
  const [createdAt, updatedAt] = [time(task.createdAt), time(task.updatedAt)]
  return {
    title: '',
    goal: '',
    durationMs: updatedAt - createdAt,
    status: 'idle',
    toolCallsCount: 0,
    ...task,
    steps: task.steps ?? [],
    ...(task.fileChanges && { fileChanges: task.fileChanges.map(withoutOldBackup) }),
    shape: task.shape ?? 0,
    createdAt,
    updatedAt,
  }
}

/** Removes the id of a backup that is deleted by now, because the change can't be undone any more. */
const withoutOldBackup = (change: TaskFileChange): TaskFileChange =>
  // A backup's id starts with the time of the change.
  Number.parseInt(change.backupId) < Date.now() - undoLimitMs ? { ...change, backupId: '' } : change
