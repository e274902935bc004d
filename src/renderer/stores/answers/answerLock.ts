import { useEffect, useState } from 'react'
import type { ChatMessage } from '../../../shared/conversation'

const lockOf = (id: string) => `answer ${id}`

/**
 * Holds a lock while this window writes an answer. The browser releases it when the window closes or crashes.
 */
export const lockAnswer = (id: string, isWritten: Promise<unknown>): void =>
  void navigator.locks.request(lockOf(id), () => isWritten)

/** Returns whether an answer was interrupted: it is incomplete, and no window is writing it any more. */
export function useIsInterrupted({ id, isStreaming = false }: ChatMessage): boolean {
  const [isFree, setFree] = useState(false)
  useEffect(() => {
    if (!isStreaming) return undefined
    const controller = new AbortController()
    navigator.locks
      .request(lockOf(id), { mode: 'shared', signal: controller.signal }, () => setFree(true))
      .catch(() => {}) // the component was unmounted
    return () => {
      controller.abort()
      setFree(false)
    }
  }, [id, isStreaming])
  return isStreaming && isFree
}
