import { create } from 'zustand'
import type { ChatMessage } from '../../../shared/conversation'
import type { AgentEvent } from '../../../shared/agent/events'
import { isOver, isWaitingForUser, withEvent, updateTaskStatus, type AgentTask } from './agentTask'
import { messageOf } from '../../../shared/result'
import { isDuplicate, readTask } from './readTask'
import { claimTask, isKeptElsewhere, releaseTask } from './taskOwner'
import { isStored, storeWithRetry } from '../../storage/storeWithRetry'

type NewTask = Required<Pick<AgentTask, 'title' | 'goal' | 'modelId' | 'conversationId'>> &
  Pick<AgentTask, 'roleIds' | 'onlyNeeded'>

interface TaskStore {
  /** The tasks that are running or visible, the newest first. */
  tasks: AgentTask[]
  /** Why a visible task could not be read. */
  tasksLoadError: string | null
  createTask(task: NewTask): string
  changeTask(id: string, change: (task: AgentTask) => AgentTask): void
  setTaskError(id: string, error: string): void
  cancelTask(id: string): void
  /** Applies a batch of events. */
  applyEvents(events: AgentEvent[]): void
  /**
   * Loads stored tasks that aren't in memory. `unstored` has
   * replacements for those that may never have been stored.
   */
  loadTasks(ids: string[], unstored?: AgentTask[]): Promise<void>
  /** Loads a task again that has moved here from another window. */
  reloadMovedTask(id: string): Promise<void>
  /** Tries again to load the tasks that could not be read. */
  retryLoadTasks(): Promise<void>
}

/** Events that arrive while their tasks are being loaded. */
const earlyEvents = new Map<string, AgentEvent[]>()
const loading = new Map<string, Promise<void>>()
/** Tasks that could not be read, with replacements for those that may never have been stored. */
const unread = new Map<string, { problem: string; instead?: AgentTask }>()

/**
 * The agent's tasks. Steps of running tasks are not stored
 * here, because the main process stores their events.
 */
export const useTaskStore = create<TaskStore>()((set, get) => {
  const put = (changed: Map<string, AgentTask>) => {
    set(({ tasks }) => ({ tasks: tasks.map((task) => timed(task, changed.get(task.id))) }))
    for (const task of changed.values()) if (isOver(task)) releaseTask(task.id)
  }

  const load = async (ids: string[], unstored: AgentTask[]) => {
    for (const id of ids) earlyEvents.set(id, [])
    const read = async (id: string) => {
      const instead = unstored.find((task) => task.id === id)
      try {
        const task = await readTask(id, instead)
        unread.delete(id)
        return task ?? []
      } catch (error) {
        unread.set(id, { instead, problem: messageOf(error) })
        return []
      }
    }
    const found = (await Promise.all(ids.map(read))).flat()
    set(({ tasks }) => ({
      tasks: [...tasks, ...found].toSorted((a, b) => b.createdAt - a.createdAt),
      tasksLoadError: [...unread.values()][0]?.problem ?? null,
    }))
    const events = ids.flatMap((id) => earlyEvents.get(id) ?? [])
    for (const id of ids) {
      earlyEvents.delete(id)
      loading.delete(id)
    }
    get().applyEvents(events)
  }

  return {
    tasks: [],
    tasksLoadError: null,
    createTask(fields) {
      const now = Date.now()
      const id = `task-${now}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`
      const times = { createdAt: now, updatedAt: now }
      const task = { ...fields, ...times, id, status: 'idle', steps: [], toolCallsCount: 0, shape: 0 }
      set(({ tasks }) => ({ tasks: [task, ...tasks.filter(isWanted)] }))
      void claimTask(id)
      storeWithRetry(`task ${id}`, () => hostApi.database.create('agent_tasks', task))
      return id
    },
    changeTask(id, change) {
      const task = taskById(id)
      if (!task) return
      put(new Map([[id, change(task)]]))
      keepTask(id)
    },
    setTaskError: (id, error) =>
      get().changeTask(id, (task) => updateTaskStatus({ ...task, error }, 'error')),
    cancelTask: (id) => get().changeTask(id, (task) => updateTaskStatus(task, 'cancelled')),
    applyEvents(events) {
      const changed = new Map<string, AgentTask>()
      for (const event of events) {
        const task = changed.get(event.taskId) ?? taskById(event.taskId)
        if (!task) earlyEvents.get(event.taskId)?.push(event)
        else if (!isDuplicate(event)) changed.set(task.id, withEvent(task, event))
      }
      const isDue = ([id, task]: [string, AgentTask]) =>
        !isKeptElsewhere(id) && (isOver(task) || openQuestions(task) !== openQuestions(taskById(id)))
      const due = [...changed].filter(isDue)
      if (changed.size > 0) put(changed)
      for (const [id] of due) keepTask(id)
    },
    async loadTasks(ids, unstored = []) {
      const unknown = ids.filter((id) => !taskById(id) && !loading.has(id))
      const reading = unknown.length > 0 ? load(unknown, unstored) : undefined
      for (const id of unknown) loading.set(id, reading!)
      await Promise.all(ids.map((id) => loading.get(id)))
    },
    async reloadMovedTask(id) {
      await claimTask(id, true)
      set(({ tasks }) => ({ tasks: tasks.filter((task) => task.id !== id) }))
      await get().loadTasks([id])
    },
    async retryLoadTasks() {
      const instead = [...unread.values()].flatMap((each) => each.instead ?? [])
      await get().loadTasks([...unread.keys()], instead)
    },
  }
})

export const taskById = (id: string | undefined): AgentTask | undefined =>
  useTaskStore.getState().tasks.find((task) => task.id === id)

/** Returns the current state of a task, and updates the component with it. */
export const useTask = (id: string | undefined): AgentTask | undefined => useTaskStore(() => taskById(id))

export function isTaskRunning(id: string): boolean {
  const task = taskById(id)
  return task !== undefined && !isOver(task)
}

/**
 * Updates tasks of other windows after they have ended. This window only sees the answer in the conversation.
 */
export async function updateEndedTasks(messages: ChatMessage[]): Promise<void> {
  for (const { agentPhaseData } of messages) {
    const known = taskById(agentPhaseData?.taskId)
    if (!known || isOver(known) || !agentPhaseData || !isOver(agentPhaseData)) continue
    const ended = await readTask(known.id)
    if (ended) useTaskStore.getState().changeTask(known.id, () => ended)
  }
}

/** Ids of the visible conversations. */
const inView = new Set<string>()

/** Returns whether a task must stay in memory. Ended tasks are loaded again with their conversation. */
const isWanted = (task: AgentTask) =>
  !isOver(task) ||
  isWaitingForUser(task) ||
  inView.has(task.conversationId ?? '') ||
  !isStored(`task ${task.id}`)

/** Keeps a conversation's tasks in memory while it is visible. Returns a function that ends this. */
export function keepInView(conversationId: string): () => void {
  inView.add(conversationId)
  return () => {
    inView.delete(conversationId)
    // Wait until the next conversation is visible.
    setTimeout(() => useTaskStore.setState(({ tasks }) => ({ tasks: tasks.filter(isWanted) })))
  }
}

function timed(before: AgentTask, task: AgentTask = before): AgentTask {
  if (task === before) return before
  const now = Date.now()
  const hasEnded = isOver(task) && !isOver(before)
  return { ...task, updatedAt: now, ...(hasEnded && { durationMs: now - task.createdAt }) }
}

const openQuestions = (task?: AgentTask) => (task?.prompts?.length ?? 0) + (task?.approvals?.length ?? 0)

/**
 * Removes tasks from memory after their messages were withdrawn.
 * They are loaded again if the messages are restored.
 */
export const unloadTasks = (ids: string[]): void =>
  useTaskStore.setState(({ tasks }) => ({ tasks: tasks.filter(({ id }) => !ids.includes(id)) }))

/** Removes the tasks of deleted conversations from memory. */
export function unloadTasksOf(conversationIds: string[]): void {
  const isGone = ({ conversationId = '' }: AgentTask) => conversationIds.includes(conversationId)
  useTaskStore.setState(({ tasks }) => ({ tasks: tasks.filter((task) => !isGone(task)) }))
}

function keepTask(id: string): void {
  if (isKeptElsewhere(id)) return
  storeWithRetry(`task ${id}`, async () => {
    const task = taskById(id)
    if (!task) return
    const fields = { ...task }
    if (!(await hostApi.database.update('agent_tasks', id, fields)))
      await hostApi.database.create('agent_tasks', fields)
  })
}
