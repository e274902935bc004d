import { useMemo } from 'react'
import { create } from 'zustand'
import type { ChatMessage } from '../../../shared/conversation'

interface RunningAnswer {
  conversationId: string
  /** As it stands. */
  message: ChatMessage
  /** What is waited for; nothing any more once words come. */
  status?: string
  stop(): void
}

interface AnswerStore {
  /** Those that are being written in this window, by the id of their message. */
  answers: Partial<Record<string, RunningAnswer>>
}

/** The answers to questions while they arrive. Once complete, each stands in its conversation alone. */
export const useAnswerStore = create<AnswerStore>()(() => ({ answers: {} }))

/** A message as it stands now. Only one that is being written here is streaming. */
export function useAnswer(message: ChatMessage): ChatMessage {
  const running = useAnswerStore(({ answers }) => answers[message.id]?.message)
  const stored = useMemo(
    () => (message.isStreaming ? { ...message, isStreaming: false } : message),
    [message],
  )
  return running ?? stored
}

/** The id of the answer that is being written in a conversation. */
export const runningAnswer = (conversationId: string): string | undefined =>
  Object.values(useAnswerStore.getState().answers).find((answer) => answer?.conversationId === conversationId)
    ?.message.id

/** What has come of the answer stays. */
export const stopAnswer = (id: string): void => useAnswerStore.getState().answers[id]?.stop()
