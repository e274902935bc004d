import { useEffect, useState } from 'react'
import { onPageEvent } from '../../pageEvents'
import { getUnreadCount } from '../../services/notificationsClient'

const EVERY_MS = 60_000

/** Returns the number of unread notifications. */
export function useUnreadCount(): number {
  const [count, setCount] = useState(0)
  useEffect(() => {
    const look = () => void getUnreadCount().then(setCount)
    look()
    const timer = setInterval(look, EVERY_MS)
    const stopListening = onPageEvent('notifications:updated', look)
    return () => {
      clearInterval(timer)
      stopListening()
    }
  }, [])
  return count
}
