import { useCallback, useState } from 'react'

const SHOWN_MS = 3000

/** One line at the foot of the window; a new one takes the place of the last. */
export function useNotice(): [text: string | undefined, show: (text: string) => void] {
  const [notice, setNotice] = useState<{ text: string } | null>(null)
  const show = useCallback((text: string) => {
    const mine = { text }
    setNotice(mine)
    setTimeout(() => setNotice((current) => (current === mine ? null : current)), SHOWN_MS)
  }, [])
  return [notice?.text, show]
}
