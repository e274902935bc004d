import type { TaskCheckpoint } from '../../../../shared/agent/records'
import { onlyGoesOn } from '../../../../shared/agent/onlyGoesOn'
import type { TaskRequest } from '../../../../shared/agent/requests'
import { failure } from '../../../../shared/result'
import { isOver, updateTaskStatus, type AgentTask } from '../../../stores/tasks/agentTask'
import { taskIdOf, type ChatAttachment, type ConversationPart } from '../../../../shared/conversation'
import { ownSystemPrompt } from '../../../services/aiConfig'
import { checkpointStore } from '../../../stores/tasks/checkpointStore'
import { flushAgentEvents } from '../../../stores/tasks/useAgentEventBridge'
import { taskById, useTaskStore } from '../../../stores/tasks/useTaskStore'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { addTask } from './taskAnswers'
import { lastSaid } from '../transcript/run/outcome'
import { chosenModel } from './chosenModel'

const EARLIER_MESSAGES = 10
const EARLIER_TASKS = 2
const LONGEST_EARLIER_MESSAGE = 3000

interface Work {
  goal: string
  /** What the user said, when this is more than another try. */
  said?: string
  files?: ChatAttachment[]
  checkpoint?: TaskCheckpoint
}

/**
 * Has the agent work on a goal, in the conversation's mode and folder. Settles when the task has ended. What it says
 * and does meanwhile comes in as events, which make the task that the transcript shows.
 */
export async function runTask(conversationId: string, work: Work): Promise<void> {
  const conversation = conversationById(conversationId)
  const model = chosenModel()
  if (!conversation || !model) return
  const checkpoint = work.checkpoint ?? (await meantBy(work, conversation))
  const { said, files } = work
  const goal = checkpoint?.goal || work.goal
  const { createTask, setTaskError, changeTask } = useTaskStore.getState()
  const taskId = createTask({ title: goal.slice(0, 50), goal, modelId: model.model, conversationId })
  void addTask(conversationId, { said, files, task: taskById(taskId)! })
  const answer = await hostApi.agent
    .execute({
      ...model,
      taskId,
      goal,
      mode: conversation.mode === 'chat' ? 'ask' : conversation.mode,
      agentSystemPrompt: ownSystemPrompt(),
      context: { ...contextOf(conversation), checkpoint },
    })
    .catch((error: unknown) => failure(error, '任务执行异常'))
  flushAgentEvents()
  if (!answer.success) return setTaskError(taskId, answer.error)
  const task = taskById(taskId)
  if (task && !isOver(task)) changeTask(taskId, (task) => endedAs(task, answer.data)) // its last event was lost
}

/** Whoever says to go on means the task that has just been left unfinished. */
async function meantBy(
  { said = '' }: Work,
  { id, mode, messages }: ConversationPart,
): Promise<TaskCheckpoint | undefined> {
  const last = messages.at(-1)
  if (!last || mode === 'chat' || !onlyGoesOn(said)) return undefined
  const checkpoint = await checkpointStore.get(id)
  return checkpoint && checkpoint.taskId === taskIdOf(last) ? checkpoint : undefined
}

const endedAs = (task: AgentTask, { success, result }: { success: boolean; result: string }): AgentTask =>
  updateTaskStatus({ ...task, result }, success ? 'completed' : 'error')

/** What a task had said and changed before it was stopped or failed: the next one finds it there. */
function unfinishedAnswer(taskId?: string): string {
  const task = taskById(taskId)
  if (!task || !isOver(task)) return ''
  const files = (task.files ?? []).map(({ path }) => path).join('、')
  return ['（没有做完）', lastSaid(task), files && `已经改动：${files}`].filter(Boolean).join('\n')
}

function contextOf({ id, workspacePath, approvesPlans, messages }: ConversationPart): TaskRequest['context'] {
  const tasks = messages.flatMap((message) => taskById(taskIdOf(message)) ?? [])
  const history = tasks.filter(({ status, result }) => status === 'completed' && result).slice(-EARLIER_TASKS)
  const lines = messages
    .map((message) => ({ ...message, content: message.content || unfinishedAnswer(taskIdOf(message)) }))
    .filter(({ content }) => content)
    .slice(-EARLIER_MESSAGES)
    .map(
      ({ role, content }) =>
        `${role === 'user' ? '用户' : '助手'}: ${content.slice(0, LONGEST_EARLIER_MESSAGE)}`,
    )
  return {
    conversationId: id,
    workspacePath,
    approvesPlans,
    conversationHistory: history.map(({ goal, result = '', files = [] }) => ({ goal, result, files })),
    conversationMessages: lines.join('\n') || undefined,
  }
}
