import { useMemo } from 'react'
import { create } from 'zustand'
import type { ChatMessage } from '../../../shared/conversation'

interface RunningAnswer {
  conversationId: string
  /** The message with the text so far. */
  message: ChatMessage
  /** A message while the answer has to wait; undefined once text arrives. */
  status?: string
  stop(): void
}

interface AnswerStore {
  /** The answers that this window is writing, by message id. */
  answers: Partial<Record<string, RunningAnswer>>
}

/** Chat answers that are still being written. Complete answers are only stored in their conversations. */
export const useAnswerStore = create<AnswerStore>()(() => ({ answers: {} }))

/**
 * Returns the current state of a message. Only messages that this window is writing are marked as streaming.
 */
export function useAnswer(message: ChatMessage): ChatMessage {
  const running = useAnswerStore(({ answers }) => answers[message.id]?.message)
  const stored = useMemo(
    () => (message.isStreaming ? { ...message, isStreaming: false } : message),
    [message],
  )
  return running ?? stored
}

/** Returns the id of the answer that is being written in a conversation. */
export const runningAnswer = (conversationId: string): string | undefined =>
  Object.values(useAnswerStore.getState().answers).find((answer) => answer?.conversationId === conversationId)
    ?.message.id

/** Stops an answer. The text that has arrived is kept. */
export const stopAnswer = (id: string): void => useAnswerStore.getState().answers[id]?.stop()
