/*
 * Runs one agent task for a conversation and settles what it leaves behind. runTask enters the
 * task in the task store and the exchange in the conversation before it calls the host, so both
 * exist while the agent works. The host's answer only fills in an ending that the store doesn't
 * show yet. Endings reach the conversation by another path: followEnds watches the task store, and
 * keepAnswers passes on finished tasks, which are then exported and booked. discardTasks is the
 * counterpart that removes all this with a conversation.
 */
import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { TaskRequest } from '../../../shared/agent/requests'
import { failure } from '../../../shared/result'
import { getCurrentUser } from '../../services/authSession'
import { isOver, withStatus, type AgentTask } from '../../stores/agentTasks'
import { checkpointStore } from '../../stores/checkpointStore'
import type { Conversation } from '../../stores/conversations'
import { takeGathered } from '../../stores/followAgents'
import { taskById, useTaskStore } from '../../stores/useTaskStore'
import { addExchange, conversationById, keepAnswer, taskIdOf } from './chatStore'
import { chosenModel } from './composer/chosenModel'

const EARLIER_MESSAGES = 10
const EARLIER_TASKS = 2
const LONGEST_EARLIER_MESSAGE = 3000

interface Work {
  goal: string
  /** What the user said, when this is more than another try. */
  said?: string
  checkpoint?: TaskCheckpoint
}

/** Has the agent work on a goal, in the conversation's mode and folder. Settles when the task has ended. */
export async function runTask(conversationId: string, { goal, said, checkpoint }: Work): Promise<void> {
  const conversation = conversationById(conversationId)
  const model = chosenModel()
  if (!conversation || !model) return
  const { createTask, setTaskError, changeTask } = useTaskStore.getState()
  const taskId = createTask({ title: goal.slice(0, 50), goal, modelId: model.model, conversationId })
  addExchange(conversationId, { said, task: taskById(taskId)! })
  // A rejected call is turned into a failure, so it takes the same path below as an answer without
  // success.
  const answer = await hostApi.agent
    .execute({
      ...model,
      taskId,
      goal,
      mode: conversation.mode === 'chat' ? 'ask' : conversation.mode,
      context: { ...contextOf(conversation), checkpoint },
    })
    .catch((error: unknown) => failure(error, '任务执行异常'))
  takeGathered()
  if (!answer.success) return setTaskError(taskId, answer.error)
  const task = taskById(taskId)
  if (task && !isOver(task)) changeTask(taskId, (task) => endedAs(task, answer.data)) // its last event was lost
}

/**
 * The success here is the outcome of the agent's work. The answer's own success, checked before,
 * only tells whether the call to the host worked.
 */
const endedAs = (task: AgentTask, { success, result }: { success: boolean; result: string }): AgentTask =>
  withStatus({ ...task, result }, success ? 'completed' : 'error')

function contextOf({ id, workspacePath, messages }: Conversation): TaskRequest['context'] {
  const tasks = messages.flatMap((message) => taskById(taskIdOf(message)) ?? [])
  // Filtering comes before the cut, so failed tasks don't use up places: of three completed tasks
  // and a later failed one, the last two completed ones are sent.
  const history = tasks.filter(({ status, result }) => status === 'completed' && result).slice(-EARLIER_TASKS)
  // Messages without content are dropped before the last ten are taken. With 3000 characters for
  // each, the agent gets at most 30000 characters of them, plus the speakers' labels.
  const lines = messages
    .filter(({ content }) => content)
    .slice(-EARLIER_MESSAGES)
    .map(
      ({ role, content }) =>
        `${role === 'user' ? '用户' : '助手'}: ${content.slice(0, LONGEST_EARLIER_MESSAGE)}`,
    )
  return {
    conversationId: id,
    workspacePath,
    conversationHistory: history.map(({ goal, result = '', files = [] }) => ({ goal, result, files })),
    conversationMessages: lines.join('\n') || undefined,
  }
}

/** Keeps each task's answer with its conversation as soon as the task has ended, whoever started it. */
export function followEnds(): () => void {
  return useTaskStore.subscribe(({ tasks }, { tasks: before }) => keepAnswers(tasks, before))
}

export function keepAnswers(tasks: AgentTask[], before: AgentTask[] = []): void {
  // The store also reports changes to its other fields, which leave the list of tasks the same
  // object.
  if (tasks === before) return
  // Tasks are compared by identity: an unchanged object was dealt with earlier, while a finished
  // task that was replaced is offered again. What keepAnswer returns decides whether it is
  // reported. Without an earlier list, every finished task is offered.
  for (const task of tasks) if (isOver(task) && !before.includes(task) && keepAnswer(task)) report(task)
}

/** What a deleted conversation had done goes with it, and nothing of it works on unseen. */
export async function discardTasks({ id, title, messages }: Conversation): Promise<void> {
  const taskIds = messages.flatMap((message) => taskIdOf(message) ?? [])
  const { taskIds: running } = await hostApi.agent.listRunning()
  // Cancelling comes before the checkpoints and records are removed. A cancellation that fails
  // doesn't stop the clean-up.
  await Promise.allSettled(taskIds.filter((task) => running.includes(task)).map(hostApi.agent.cancel))
  await checkpointStore.clear(id)
  await Promise.allSettled([
    hostApi.chat.exportConversation({ id, title, messages: [] }),
    ...taskIds.map((task) => useTaskStore.getState().removeTask(task)),
    ...taskIds.map((task) => hostApi.agent.trajectory.delete(task)),
  ])
}

/** Keeps a readable copy of the conversation, and books what the task used. Neither may trouble the user. */
function report({ conversationId = '', modelId = '', tokenUsage }: AgentTask): void {
  const conversation = conversationById(conversationId)
  if (conversation) {
    const { id, title, messages } = conversation
    const spoken = messages.filter(({ content }) => content)
    hostApi.chat.exportConversation({ id, title, messages: spoken }).catch(() => {})
  }
  const userId = getCurrentUser()?.id
  // Usage is booked per user, so nothing is sent without a signed-in user or without token counts.
  if (!tokenUsage || !userId) return
  const { prompt: promptTokens, completion: completionTokens, cacheRead: cacheReadTokens = 0 } = tokenUsage
  const usage = { modelId, promptTokens, completionTokens, cacheReadTokens, userId, conversationId }
  hostApi.billing.recordUsage(usage).catch(() => {})
}
