import type { Workspace } from '../../../shared/hostApi/workspace'
import { getCurrentUser } from '../../services/session/authSession'
import { taskIdOf, type ChatMessage } from '../../stores/conversations/conversation'
import { isOver, type AgentTask } from '../../stores/tasks/agentTask'
import { changeConversation, conversationById, NEW_TITLE, placeOf } from './chatStore'

/** Adds what the user said, if anything, and the place of the task's answer. The first words name the conversation. */
export function addExchange(
  conversationId: string,
  { said, task }: { said?: string; task: AgentTask },
): void {
  const timestamp = Date.now()
  const question: ChatMessage[] =
    said === undefined ? [] : [{ id: `u-${timestamp}`, role: 'user', content: said, timestamp }]
  const answer: ChatMessage = {
    id: `a-${timestamp}`,
    role: 'assistant',
    content: '',
    timestamp,
    agentPhaseData: { taskId: task.id, status: task.status, goal: task.goal, steps: [] },
  }
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    title: conversation.messages.length === 0 ? titleFrom(said ?? '') : conversation.title,
    messages: [...conversation.messages, ...question, answer],
  }))
}

/** Keeps each answer with its conversation as soon as the task has ended, whoever started it. */
export function keepAnswers(tasks: AgentTask[], before: AgentTask[] = []): void {
  if (tasks === before) return
  for (const task of tasks) if (isOver(task) && !before.includes(task) && keepAnswer(task)) report(task)
}

/** Answers whether there was something new to keep. */
function keepAnswer(task: AgentTask): boolean {
  const { id, conversationId = '', status, error, result = '' } = task
  const message = conversationById(conversationId)?.messages.find((each) => taskIdOf(each) === id)
  const content = status === 'cancelled' || error ? '' : result
  if (!message?.agentPhaseData) return false
  if (message.agentPhaseData.status === status && message.content === content) return false
  const kept = { ...message, content, agentPhaseData: { ...message.agentPhaseData, status, error } }
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    ...(!conversation.workspacePath && placeOf(folderOf(task))),
    messages: conversation.messages.map((each) => (each === message ? kept : each)),
  }))
  return true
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
  if (!tokenUsage || !userId) return
  const { prompt: promptTokens, completion: completionTokens, cacheRead: cacheReadTokens = 0 } = tokenUsage
  const usage = { modelId, promptTokens, completionTokens, cacheReadTokens, userId, conversationId }
  hostApi.billing.recordUsage(usage).catch(() => {})
}

/** Where a task has worked, which may have been settled by asking. */
function folderOf({ steps }: AgentTask): Workspace | null {
  const path = steps.find(({ metadata }) => metadata.cwd)?.metadata.cwd
  return path ? { path, name: path.split(/[\\/]/).findLast(Boolean) ?? path } : null
}

function titleFrom(text: string): string {
  const characters = [...text.replace(/\s+/g, ' ').trim()]
  if (characters.length === 0) return NEW_TITLE
  return characters.length > 30 ? `${characters.slice(0, 30).join('')}...` : characters.join('')
}
