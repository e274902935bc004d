import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { taskIdOf } from '../../../../../shared/conversation'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { folderOf, isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { changeConversation, findMessage } from '../../../../stores/conversations/conversationStore'
import { isKeptElsewhere } from '../../../../stores/tasks/taskOwner'
import { taskById } from '../../../../stores/tasks/useTaskStore'
import { placeOf } from '../../state/chatStore'
import { addExchange, newAnswer, type Exchange } from '../addExchange'
import { bookUsage } from '../bookUsage'

/** The answer that a task gives. */
export async function addTask(
  conversationId: string,
  { task, ...asked }: Omit<Exchange, 'answer'> & { task: AgentTask },
): Promise<void> {
  const { id: taskId, status, goal } = task
  const answer = newAnswer({ agentPhaseData: { taskId, status, goal, steps: [] } })
  await addExchange(conversationId, { ...asked, answer })
  syncAgentPhaseData([taskById(taskId) ?? task]) // it may have failed at once
}

/** Keeps each answer with its conversation as soon as the task has ended, unless another window does. */
export function syncAgentPhaseData(tasks: AgentTask[], before: AgentTask[] = []): void {
  if (tasks === before) return
  for (const task of tasks)
    if (isOver(task) && !before.includes(task) && !isKeptElsewhere(task.id)) void keepAnswer(task)
}

/** A task may change again while its message is being found. */
const booked = new Set<string>()

async function keepAnswer(task: AgentTask): Promise<void> {
  const { id, conversationId = '', status, error, result = '', answer } = task
  const message = await findMessage(conversationId, (each) => taskIdOf(each) === id)
  const content = status === 'cancelled' || error ? '' : answer || result
  if (!message?.agentPhaseData) return
  if (message.agentPhaseData.status === status && message.content === content) return
  const kept = { ...message, content, agentPhaseData: { ...message.agentPhaseData, status, error } }
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    ...(!conversation.workspacePath && placeOf(workspaceOf(task))),
    messages: conversation.messages.map((each) => (each === message ? kept : each)),
  }))
  if (isOver(message.agentPhaseData) || booked.has(id)) return
  booked.add(id)
  bookUsage(task)
}

function workspaceOf(task: AgentTask): Workspace | null {
  const path = folderOf(task)
  return path ? { path, name: fileNameOf(path) } : null
}
