import type { ChatAttachment } from '../../../../shared/conversation'
import {
  changeConversation,
  conversationById,
  sendingIn,
} from '../../../stores/conversations/conversationStore'
import { agentById } from '../../../stores/agents/customAgents'
import { teamOfFolder } from '../team/teamConfig'
import { newQuestion, wordsOf } from './addExchange'
import { mayAsk } from './mayAsk'
import { answerQuestion } from './questions/answerQuestion'
import { runTask } from './tasks/runTask'
import { taskToGoOnWith } from './tasks/taskToGoOnWith'

interface Said {
  text: string
  files?: ChatAttachment[]
  /** Who is to work on it, where that isn't left to the folder's team. */
  roleIds?: readonly string[]
}

/**
 * Says something in a conversation and has it answered, in the conversation's mode. Answers whether it was taken: what
 * was typed and attached is then no longer needed.
 */
export async function sendMessage(id: string, { text, files = [], roleIds }: Said): Promise<boolean> {
  const said = text.trim()
  if ((!said && files.length === 0) || sendingIn.has(id)) return false
  sendingIn.add(id)
  try {
    return (await mayAsk(id)) && (await start(id, { text: said, said, files, roleIds })) !== undefined
  } finally {
    sendingIn.delete(id)
  }
}

/** Says something for the user, who may be typing something else. */
export async function sayForUser(id: string, content: string): Promise<void> {
  const message = newQuestion(Date.now(), content)
  changeConversation(id, (conversation) => ({
    ...conversation,
    messages: [...conversation.messages, message],
  }))
  await answerLastMessage(id)
}

/** Has the last thing that was said answered: it was changed, or its answer taken back. Settles when that has ended. */
export async function answerLastMessage(id: string): Promise<void> {
  if (!(await mayAsk(id))) return
  const last = conversationById(id)?.messages.at(-1)
  if (last?.role !== 'user') return
  await (
    await start(id, { text: wordsOf(last), files: last.files })
  )?.ended
}

/** `said` is what still has to be added to the conversation. Returns nothing for one that is gone. */
async function start(
  id: string,
  { text, said, files = [], roleIds }: Said & { said?: string },
): Promise<{ ended: Promise<void> } | undefined> {
  const conversation = conversationById(id)
  if (!conversation) return undefined
  const { mode, workspacePath, workspaceName = '' } = conversation
  const analysis = analysisIn(text)
  const isAnalysis = analysis !== undefined
  let ended: Promise<void>
  if (mode === 'chat' && !isAnalysis) {
    ended = answerQuestion(id, { said, files })
  } else {
    const left = isAnalysis ? undefined : await taskToGoOnWith(conversation, text)
    const goal = analysis || text || goalFor(files)
    const isPlanned = isAnalysis || mode === 'plan' // by a single agent, which shows its plan first
    const isAlone = isPlanned || left !== undefined || agentById(conversation.agentId) !== undefined
    const chosen = roleIds && { roleIds }
    const team = isAlone ? undefined : (chosen ?? (await teamOfFolder(workspacePath)))
    ended = runTask(id, { said, files, goal, isAnalysis, ...team, ...left })
  }
  if (workspacePath)
    hostApi.workspace.addRecent(workspacePath, workspaceName || workspacePath).catch(() => {})
  return { ended }
}

/** What is only to be planned, when that is asked for. */
export const analysisIn = (text: string) => /^\/\/analyze\b\s*(.*)/is.exec(text)?.[1]?.trim()

/** Files alone are a question about them. Some can only be read with tools. */
function goalFor(files: ChatAttachment[]): string {
  const unread = files.filter(({ base64 }) => base64).map(({ name }) => name)
  return unread.length > 0 ? `看看这些文件，说明要点：${unread.join('、')}` : ''
}
