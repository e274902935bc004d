import type { ChatAttachment } from '../../../../shared/conversation'
import {
  changeConversation,
  conversationById,
  sendingIn,
} from '../../../stores/conversations/conversationStore'
import { agentById } from '../../../stores/agents/customAgents'
import { teamOfFolder } from '../team/teamConfig'
import { newQuestion, typedTextOf } from './addExchange'
import { canAskModel } from './canAskModel'
import { answerQuestion } from './questions/answerQuestion'
import { runTask } from './tasks/runTask'
import { taskToResume } from './tasks/taskToResume'

interface MessageInput {
  text: string
  files?: ChatAttachment[]
  /** The team roles for this message; by default, the folder's team is used. */
  roleIds?: readonly string[]
}

/**
 * Sends a message and requests an answer in the conversation's mode. Returns whether the message was accepted, so that
 * the composer can be cleared.
 */
export async function sendMessage(id: string, { text, files = [], roleIds }: MessageInput): Promise<boolean> {
  const userText = text.trim()
  if ((!userText && files.length === 0) || sendingIn.has(id)) return false
  sendingIn.add(id)
  try {
    return (
      (await canAskModel(id)) && (await start(id, { text: userText, userText, files, roleIds })) !== undefined
    )
  } finally {
    sendingIn.delete(id)
  }
}

/** Sends a message for the user and leaves the text in the composer unchanged. */
export async function sendForUser(id: string, content: string): Promise<void> {
  const message = newQuestion(Date.now(), content)
  changeConversation(id, (conversation) => ({
    ...conversation,
    messages: [...conversation.messages, message],
  }))
  await answerLastMessage(id)
}

/**
 * Requests an answer to the last message, which was edited or whose answer was removed. Resolves when the answer has
 * ended.
 */
export async function answerLastMessage(id: string): Promise<void> {
  if (!(await canAskModel(id))) return
  const last = conversationById(id)?.messages.at(-1)
  if (last?.role !== 'user') return
  await (
    await start(id, { text: typedTextOf(last), files: last.files })
  )?.ended
}

/**
 * Starts the answer. `userText` is the new text to add to the conversation, if any. Returns undefined when the
 * conversation no longer exists.
 */
async function start(
  id: string,
  { text, userText, files = [], roleIds }: MessageInput & { userText?: string },
): Promise<{ ended: Promise<void> } | undefined> {
  const conversation = conversationById(id)
  if (!conversation) return undefined
  const { mode, workspacePath, workspaceName = '' } = conversation
  const analysis = analysisIn(text)
  const isAnalysis = analysis !== undefined
  let ended: Promise<void>
  if (mode === 'chat' && !isAnalysis) {
    ended = answerQuestion(id, { userText, files })
  } else {
    const left = isAnalysis ? undefined : await taskToResume(conversation, text)
    const goal = analysis || text || goalFor(files)
    const isPlanned = isAnalysis || mode === 'plan' // a single agent shows its plan first
    const isAlone = isPlanned || left !== undefined || agentById(conversation.agentId) !== undefined
    const chosen = roleIds && { roleIds }
    const team = isAlone ? undefined : (chosen ?? (await teamOfFolder(workspacePath)))
    ended = runTask(id, { userText, files, goal, isAnalysis, ...team, ...left })
  }
  if (workspacePath)
    hostApi.workspace.addRecent(workspacePath, workspaceName || workspacePath).catch(() => {})
  return { ended }
}

/** Returns the goal of a message that only asks for a plan, which begins with "//analyze". */
export const analysisIn = (text: string) => /^\/\/analyze\b\s*(.*)/is.exec(text)?.[1]?.trim()

/** Returns a goal for a message without text. It names the files that can only be read with tools. */
function goalFor(files: ChatAttachment[]): string {
  const unread = files.filter(({ base64 }) => base64).map(({ name }) => name)
  return unread.length > 0 ? `看看这些文件，说明要点：${unread.join('、')}` : ''
}
