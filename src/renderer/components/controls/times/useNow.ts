import { useEffect, useState } from 'react'

const MINUTE = 60_000

/** The time, told anew every minute, or as often as wanted, and whenever the user comes back to the window. */
export function useNow(everyMs = MINUTE): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const look = () => setNow(Date.now())
    const timer = setInterval(look, everyMs)
    window.addEventListener('focus', look)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', look)
    }
  }, [everyMs])
  return now
}
