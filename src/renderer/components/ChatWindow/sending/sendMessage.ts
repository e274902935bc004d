import { estimateTokens } from '../../../../shared/models/estimateTokens'
import type { ChatAttachment } from '../../../../shared/conversation'
import { sendPageEvent } from '../../../pageEvents'
import { ensureCredits } from '../../../services/creditsClient'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { useUsageStore } from '../../../stores/useUsageStore'
import { answerQuestion } from './questions/answerQuestion'
import { chosenModel, whyNoModel } from './chosenModel'
import { runTask } from './tasks/runTask'
import { taskToGoOnWith } from './tasks/taskToGoOnWith'
import { soon } from './soon'
import { runIn } from './useRun'
import { writeWantedDocument } from './questions/writeWantedDocument'

export interface Said {
  text: string
  files?: ChatAttachment[]
}

/** Conversations in which something is being sent right now. */
const sending = new Set<string>()

/**
 * Says something in a conversation and has it answered, in the conversation's mode. Answers whether it was taken: what
 * was typed and attached is then no longer needed.
 */
export async function sendMessage(id: string, { text, files = [] }: Said): Promise<boolean> {
  const said = text.trim()
  if ((!said && files.length === 0) || sending.has(id) || runIn(id)) return false
  if (!chosenModel()) {
    sendPageEvent('model:connect', { reason: whyNoModel() })
    return false
  }
  sending.add(id)
  try {
    return (await soon(ensureCredits(), true)) && (await start(id, { text: said, files }))
  } finally {
    sending.delete(id)
  }
}

async function start(id: string, { text, files = [] }: Said): Promise<boolean> {
  const conversation = conversationById(id)
  if (!conversation) return false
  const { mode, workspacePath, workspaceName = '' } = conversation
  const analysis = /^\/\/analyze\b\s*(.*)/is.exec(text)
  const exchange = { said: text, files }
  if (mode === 'chat' && !analysis) {
    void answer(id, exchange)
  } else {
    const checkpoint = analysis ? undefined : await taskToGoOnWith(conversation, text)
    const goal = analysis?.[1]?.trim() || text || goalFor(files)
    void runTask(id, { ...exchange, goal, checkpoint, isAnalysis: analysis !== null })
  }
  useUsageStore.getState().recordRequest(estimateTokens(text))
  if (workspacePath)
    hostApi.workspace.addRecent(workspacePath, workspaceName || workspacePath).catch(() => {})
  return true
}

/** Files alone are a question about them. Some can only be read with tools. */
function goalFor(files: ChatAttachment[]): string {
  const unread = files.filter(({ base64 }) => base64).map(({ name }) => name)
  return unread.length > 0 ? `看看这些文件，说明要点：${unread.join('、')}` : ''
}

async function answer(id: string, question: { said: string; files: ChatAttachment[] }): Promise<void> {
  await answerQuestion(id, question)
  const given = conversationById(id)?.messages.at(-1)
  if (given) await writeWantedDocument(id, question.said, given).catch(() => {}) // the answer itself stands
}
