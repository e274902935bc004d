/*
 * Adds questions and answers to a conversation and keeps the outcome of a task in its answer
 * message. A task first gets an empty answer that holds its id; once the task is over, that id
 * leads back to the message, which then receives the status, error and result. Usage is booked
 * after this update, so a repeated call that finds nothing to change books nothing.
 */
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { getCurrentUser } from '../../../services/session/authSession'
import { taskIdOf, type ChatAttachment, type ChatMessage } from '../../../../shared/conversation'
import { folderOf, isOver, type AgentTask } from '../../../stores/tasks/agentTask'
import {
  changeConversation,
  findMessage,
  sayInConversation,
} from '../../../stores/conversations/conversationStore'
import { taskById } from '../../../stores/tasks/useTaskStore'
import { NEW_TITLE, placeOf, takeFromDraft } from '../chatStore'

interface Exchange {
  /**
   * Undefined means that no question is added, as for another try; an empty string still adds one,
   * for a message with files only.
   */
  said?: string
  files?: ChatAttachment[]
  answer: ChatMessage
}

/** Adds what the user said, if anything, and the place of its answer. The first words name the conversation. */
export async function addExchange(conversationId: string, { said, files, answer }: Exchange): Promise<void> {
  const { timestamp } = answer
  // The question shares the answer's timestamp; the prefixes u- and a- keep their ids apart.
  const question = said === undefined ? [] : [newQuestion(timestamp, said, files)]
  await sayInConversation(conversationId, (conversation) => ({
    ...conversation,
    title: conversation.messages.length === 0 ? titleFrom(said ?? '') : conversation.title,
    messages: [...conversation.messages, ...question, answer],
  }))
  if (said !== undefined) takeFromDraft(conversationId, said)
}

function newQuestion(timestamp: number, said: string, files: ChatAttachment[] = []): ChatMessage {
  return {
    id: `u-${timestamp}`,
    role: 'user',
    content: said || '[图片/文件]',
    timestamp,
    ...(files.length > 0 && { files }),
    referencedFiles: referencesIn(said),
  }
}

/** What is named with an at sign, if anything is. */
export function referencesIn(said: string): string[] | undefined {
  const names = [...said.matchAll(/@(\S+)/g)].map(([, name = '']) => name)
  return names.length > 0 ? names : undefined
}

/**
 * The given fields come last, so they can replace any default, including the id and timestamp.
 */
export function newAnswer(fields: Partial<ChatMessage>): ChatMessage {
  const timestamp = Date.now()
  return { id: `a-${timestamp}`, role: 'assistant', content: '', timestamp, ...fields }
}

/** The answer that a task gives. */
export async function addTask(
  conversationId: string,
  { task, ...asked }: Omit<Exchange, 'answer'> & { task: AgentTask },
): Promise<void> {
  const { id: taskId, status, goal } = task
  const answer = newAnswer({ agentPhaseData: { taskId, status, goal, steps: [] } })
  await addExchange(conversationId, { ...asked, answer })
  // A task that ended before its answer was added had no message to be kept in, so it is checked
  // again here.
  syncAgentPhaseData([taskById(taskId) ?? task]) // it may have failed at once
}

/** Keeps each answer with its conversation as soon as the task has ended, whoever started it. */
export function syncAgentPhaseData(tasks: AgentTask[], before: AgentTask[] = []): void {
  if (tasks === before) return
  // Tasks are compared by identity: an ended task that is the same object as before is skipped, so
  // a change must produce a new object.
  for (const task of tasks) if (isOver(task) && !before.includes(task)) void keepAnswer(task)
}

async function keepAnswer(task: AgentTask): Promise<void> {
  const { id, conversationId = '', status, error, result = '' } = task
  const message = await findMessage(conversationId, (each) => taskIdOf(each) === id)
  // A cancelled or failed task leaves the content empty, which is the sign for describing its
  // unfinished work instead.
  const content = status === 'cancelled' || error ? '' : result
  if (!message?.agentPhaseData) return
  // Stops when the message already holds this outcome, which also prevents booking the usage
  // again.
  if (message.agentPhaseData.status === status && message.content === content) return
  const kept = { ...message, content, agentPhaseData: { ...message.agentPhaseData, status, error } }
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    ...(!conversation.workspacePath && placeOf(workspaceOf(task))),
    messages: conversation.messages.map((each) => (each === message ? kept : each)),
  }))
  bookUsage(task)
}

/** What a task or an answer used. This may not trouble the user. */
export function bookUsage({ conversationId = '', modelId = '', tokenUsage }: Used): void {
  // Nothing is booked without a signed-in user or a token count.
  const userId = getCurrentUser()?.id
  if (!tokenUsage || !userId) return
  const { prompt: promptTokens, completion: completionTokens, cacheRead: cacheReadTokens = 0 } = tokenUsage
  const usage = { modelId, promptTokens, completionTokens, cacheReadTokens, userId, conversationId }
  hostApi.billing.recordUsage(usage).catch(() => {})
}

type Used = Pick<AgentTask, 'conversationId' | 'modelId' | 'tokenUsage'>

function workspaceOf(task: AgentTask): Workspace | null {
  const path = folderOf(task)
  // Takes the last part that isn't empty: "/work/shop/" gives "shop", while "/" has none and keeps
  // the path as its name.
  return path ? { path, name: path.split(/[\\/]/).findLast(Boolean) ?? path } : null
}

function titleFrom(text: string): string {
  // Spreading splits by code points, so the cut can't fall inside a surrogate pair. A text of 31
  // characters becomes the first 30 and three dots; one of 30 stays whole.
  const characters = [...text.replace(/\s+/g, ' ').trim()]
  if (characters.length === 0) return NEW_TITLE
  return characters.length > 30 ? `${characters.slice(0, 30).join('')}...` : characters.join('')
}
