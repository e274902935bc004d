import { useEffect, useState } from 'react'
import type { ChatMessage } from '../../../shared/conversation'

const lockOf = (id: string) => `answer ${id}`

/** Whoever writes an answer holds its lock, which the browser takes back when that window ends, however it does. */
export const holdAnswer = (id: string, isWritten: Promise<unknown>): void =>
  void navigator.locks.request(lockOf(id), () => isWritten)

/** Whether an answer was cut off: it is not complete, and no window writes it any longer. */
export function useCutOff({ id, isStreaming = false }: ChatMessage): boolean {
  const [isFree, setFree] = useState(false)
  useEffect(() => {
    if (!isStreaming) return undefined
    const wanted = new AbortController()
    navigator.locks
      .request(lockOf(id), { mode: 'shared', signal: wanted.signal }, () => setFree(true))
      .catch(() => {}) // nobody looks any more
    return () => {
      wanted.abort()
      setFree(false)
    }
  }, [id, isStreaming])
  return isStreaming && isFree
}
