import { useEffect, useEffectEvent, useState } from 'react'
import { useAppSettingsStore } from '../../../../stores/useAppSettingsStore'

/** So long after an answer is complete all of it is written out, however much was left. */
const LONGEST_REST_MS = 3000

/**
 * A text written out at the speed that the user has set. Only its drawing takes time: the store has all that has come.
 * What was there when it came into view is shown at once.
 */
export function useTypedText(text: string, isGrowing: boolean): string {
  const intervalMs = useAppSettingsStore(({ typingIntervalMs }) => typingIntervalMs)
  const [end, setEnd] = useState(text.length)
  if (end > text.length) setEnd(text.length)
  const isBehind = end < text.length

  const type = useEffectEvent(() => {
    if (document.hidden) return setEnd(text.length)
    const { typingNormalSpeed, typingAcceleratedSpeed } = useAppSettingsStore.getState()
    const rest = ((text.length - end) * intervalMs) / LONGEST_REST_MS
    const step = isGrowing
      ? typingNormalSpeed + Math.random()
      : Math.max(typingAcceleratedSpeed + 5 * Math.random(), rest)
    setEnd(wholeCharacter(text, end + Math.max(1, Math.round(step))))
  })
  useEffect(() => {
    if (!isBehind) return undefined
    const timer = setInterval(() => type(), intervalMs)
    return () => clearInterval(timer)
  }, [isBehind, intervalMs])
  return text.slice(0, end)
}

/** Half an emoji would be drawn as a mark of its own. */
function wholeCharacter(text: string, end: number): number {
  const isHalf = /[\uD800-\uDBFF]/.test(text.charAt(end - 1))
  return Math.min(text.length, isHalf ? end + 1 : end)
}
