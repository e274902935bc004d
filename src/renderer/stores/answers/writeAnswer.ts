import type { ChatMessage } from '../../../shared/conversation'
import { changeMessageIn, useConversationStore } from '../conversations/conversationStore'
import { nextFrame } from '../nextFrame'
import { holdAnswer } from './answerLock'
import { useAnswerStore } from './useAnswerStore'

/** So much of an answer is lost at most when the program is killed. */
const KEEP_EVERY_MS = 2000

export type EditMessage = (change: (message: ChatMessage) => ChatMessage) => void

interface AnswerPaper {
  edit: EditMessage
  /** Says what is waited for. */
  tell(status?: string): void
  /** Fires when the user stops the answer. */
  signal: AbortSignal
}

/**
 * Has `write` bring in an answer, edit by edit. However that ends, the answer stands in its conversation as far as it
 * has come, and is no longer streaming.
 */
export async function writeAnswer(
  conversationId: string,
  message: ChatMessage,
  write: (paper: AnswerPaper) => Promise<void>,
): Promise<void> {
  const { id } = message
  const abort = new AbortController()
  let status: string | undefined = ''
  const show = () =>
    useAnswerStore.setState(({ answers }) => ({
      answers: { ...answers, [id]: { conversationId, message, status, stop: () => abort.abort() } },
    }))
  const keep = () => changeMessageIn(conversationId, id, () => message)
  let stopWaiting: (() => void) | undefined
  const showSoon = () => {
    stopWaiting ??= nextFrame(() => {
      stopWaiting = undefined
      show()
    })
  }
  const edit: EditMessage = (change) => {
    message = change(message)
    showSoon()
  }
  const tell = (text?: string) => {
    status = text
    showSoon()
  }
  show()
  const timer = setInterval(keep, KEEP_EVERY_MS)
  window.addEventListener('pagehide', keep)
  const stopWatching = useConversationStore.subscribe(({ opened }) => {
    if (!opened[conversationId]) abort.abort() // it was deleted
  })
  /** Spread over two frames, because much of the page changes when an answer ends. */
  const end = async () => {
    clearInterval(timer)
    stopWaiting?.()
    message = { ...message, isStreaming: false }
    await untilNextFrame()
    stopWatching()
    window.removeEventListener('pagehide', keep)
    keep()
    await untilNextFrame()
    useAnswerStore.setState(({ answers: { [id]: _ended, ...others } }) => ({ answers: others }))
  }
  const written = write({ edit, tell, signal: abort.signal }).finally(end)
  holdAnswer(id, written)
  await written
}

const untilNextFrame = () => new Promise<void>((resolve) => void nextFrame(resolve))
