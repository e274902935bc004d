/*
 * Keeps a count of unread notifications while the component is mounted. It asks at once, then
 * every 60 seconds and on each update event; until the first answer the count is 0.
 */
import { useEffect, useState } from 'react'
import { onPageEvent } from '../../pageEvents'
import { getUnreadCount } from '../../services/notificationsClient'

const EVERY_MS = 60_000

/** Returns the number of unread notifications. */
export function useUnreadCount(): number {
  const [count, setCount] = useState(0)
  useEffect(() => {
    const update = () => void getUnreadCount().then(setCount)
    update()
    const timer = setInterval(update, EVERY_MS)
    const stopListening = onPageEvent('notifications:updated', update)
    return () => {
      clearInterval(timer)
      stopListening()
    }
  }, [])
  return count
}
