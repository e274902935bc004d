import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { taskIdOf, type ChatMessage } from '../../../../../shared/conversation'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { folderOf, isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import {
  changeConversation,
  conversationById,
  findMessage,
} from '../../../../stores/conversations/conversationStore'
import { isKeptElsewhere } from '../../../../stores/tasks/taskOwner'
import { taskById } from '../../../../stores/tasks/useTaskStore'
import { workspaceFields } from '../../state/chatStore'
import { addExchange, newAnswer, type Exchange } from '../addExchange'

/** Adds a task to the conversation as an answer to the user's message. */
export async function addTask(
  conversationId: string,
  { task, ...asked }: Omit<Exchange, 'answer'> & { task: AgentTask },
): Promise<void> {
  const { id: taskId, status, goal } = task
  const answer = newAnswer({ agentPhaseData: { taskId, status, goal, steps: [] } })
  await addExchange(conversationId, { ...asked, answer })
  syncAgentPhaseData([taskById(taskId) ?? task]) // the task may have failed at once
}

/** Stores the answers of ended tasks in their conversations, unless another window does. */
export function syncAgentPhaseData(tasks: AgentTask[], before: AgentTask[] = []): void {
  if (tasks === before) return
  for (const task of tasks)
    if (isOver(task) && !before.includes(task) && !isKeptElsewhere(task.id)) void keepAnswer(task)
}

async function keepAnswer(task: AgentTask): Promise<void> {
  const { id, conversationId = '', status, error, result = '', answer } = task
  const isOfTask = (each: ChatMessage) => taskIdOf(each) === id
  // Without waiting, the page is drawn only once for the ended task and its message.
  const shown = conversationById(conversationId)?.messages.findLast(isOfTask)
  const message = shown ?? (await findMessage(conversationId, isOfTask))
  const content = status === 'cancelled' || error ? '' : answer || result
  if (!message?.agentPhaseData) return
  if (message.agentPhaseData.status === status && message.content === content) return
  const kept = { ...message, content, agentPhaseData: { ...message.agentPhaseData, status, error } }
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    ...(!conversation.workspacePath && workspaceFields(workspaceOf(task))),
    messages: conversation.messages.map((each) => (each === message ? kept : each)),
  }))
}

function workspaceOf(task: AgentTask): Workspace | null {
  const path = folderOf(task)
  return path ? { path, name: fileNameOf(path) } : null
}
