import { useEffect, useState } from 'react'
import { onPageEvent } from '../../pageEvents'
import { getUnreadCount } from '../../services/notificationsClient'

const EVERY_MS = 60_000

/** How many notices of the cloud service wait to be read. */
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
