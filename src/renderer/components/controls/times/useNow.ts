import { useEffect, useState } from 'react'

const MINUTE = 60_000

/** Returns the current time, updated every minute or `everyMs`, and when the window gets the focus. */
export function useNow(everyMs = MINUTE): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const update = () => setNow(Date.now())
    const timer = setInterval(update, everyMs)
    window.addEventListener('focus', update)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', update)
    }
  }, [everyMs])
  return now
}
