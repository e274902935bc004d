import { useEffect, useState } from 'react'

const MINUTE = 60_000

/** Returns the current time, updated every minute or `everyMs`, and when the window gets the focus. */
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
