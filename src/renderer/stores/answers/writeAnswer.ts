import type { ChatMessage } from '../../../shared/conversation'
import { changeMessageIn, useConversationStore } from '../conversations/conversationStore'
import { nextFrame } from '../nextFrame'
import { lockAnswer } from './answerLock'
import { useAnswerStore } from './useAnswerStore'

/** The interval for storing an unfinished answer, in case the program crashes. */
const SAVE_INTERVAL_MS = 2000

export type EditMessage = (change: (message: ChatMessage) => ChatMessage) => void

interface AnswerWriter {
  edit: EditMessage
  /** Shows a message while the answer has to wait. */
  setStatus(status?: string): void
  /** Aborted when the user stops the answer. */
  signal: AbortSignal
}

/**
 * Shows and stores an answer while `write` produces it by edits. At the end, even after an error, the answer
 * stays in the conversation and is no longer marked as streaming.
 */
export async function writeAnswer(
  conversationId: string,
  message: ChatMessage,
  write: (writer: AnswerWriter) => Promise<void>,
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
  const setStatus = (text?: string) => {
    status = text
    showSoon()
  }
  show()
  const timer = setInterval(keep, SAVE_INTERVAL_MS)
  window.addEventListener('pagehide', keep)
  const stopWatching = useConversationStore.subscribe(({ opened }) => {
    if (!opened[conversationId]) abort.abort() // the conversation was deleted
  })
  /**
   * Updates two stores in different frames, because much of the page is rendered again when an answer ends.
   */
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
  const written = write({ edit, setStatus, signal: abort.signal }).finally(end)
  lockAnswer(id, written)
  await written
}

const untilNextFrame = () => new Promise<void>((resolve) => void nextFrame(resolve))
