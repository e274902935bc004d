import type { ChatMessage } from '../../../shared/conversation'
import { changeConversation } from '../conversations/conversationStore'
import { nextFrame } from '../nextFrame'
import { useAnswerStore } from './useAnswerStore'

/** So much of an answer is lost at most when the program is killed. */
const KEEP_EVERY_MS = 2000

type Edit = (message: ChatMessage) => ChatMessage

/**
 * Has `ask` write an answer, by edits and a last one. However that ends, the answer stands in its conversation as far
 * as it has come, and is no longer streaming.
 */
export async function writeAnswer(
  conversationId: string,
  message: ChatMessage,
  ask: (edit: (change: Edit) => void, signal: AbortSignal) => Promise<Edit>,
): Promise<void> {
  const { id } = message
  const abort = new AbortController()
  const show = () =>
    useAnswerStore.setState(({ answers }) => ({
      answers: { ...answers, [id]: { conversationId, message, stop: () => abort.abort() } },
    }))
  const keep = () =>
    changeConversation(conversationId, (conversation) => ({
      ...conversation,
      messages: conversation.messages.map((each) => (each.id === id ? message : each)),
    }))
  let stopWaiting: (() => void) | undefined
  const edit = (change: Edit) => {
    message = change(message)
    stopWaiting ??= nextFrame(() => {
      stopWaiting = undefined
      show()
    })
  }
  show()
  const timer = setInterval(keep, KEEP_EVERY_MS)
  try {
    message = (await ask(edit, abort.signal))(message)
  } finally {
    clearInterval(timer)
    stopWaiting?.()
    message = { ...message, isStreaming: false }
    keep()
    useAnswerStore.setState(({ answers: { [id]: _ended, ...others } }) => ({ answers: others }))
  }
}
