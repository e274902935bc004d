import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useAppSettingsStore } from '../../../../stores/useAppSettingsStore'

/** However slowly a text is written out, this is how far it may fall behind, while it grows and afterwards. */
const LONGEST_LAG_MS = 3000
const LONGEST_REST_MS = 600
/** More would hold up the page. */
const MOST_AT_ONCE = 500
/** Nobody waits for so much to be written out. */
const FAR_BEHIND = 100_000

/**
 * A text written out at the speed that the user has set. Only its drawing takes time: the store has all that has come.
 * What was there when it came into view is shown at once.
 */
export function usePacedText(text: string, isGrowing = false): string {
  const intervalMs = useAppSettingsStore(({ typingIntervalMs }) => typingIntervalMs)
  const [end, setEnd] = useState(text.length)
  if (end > text.length) setEnd(text.length)
  const isBehind = end < text.length
  /** What is left of a finished text goes out evenly: the last of it as fast as the first. */
  const speedOfRest = useRef(0)

  const write = useEffectEvent(() => {
    const lag = text.length - end
    if (document.hidden || lag > FAR_BEHIND) return setEnd(text.length)
    const { typingNormalSpeed, typingAcceleratedSpeed } = useAppSettingsStore.getState()
    const speed = isGrowing ? typingNormalSpeed + Math.random() : typingAcceleratedSpeed + 5 * Math.random()
    if (!isGrowing) speedOfRest.current = Math.max(speedOfRest.current, (lag * intervalMs) / LONGEST_REST_MS)
    const leastSpeed = isGrowing ? (lag * intervalMs) / LONGEST_LAG_MS : speedOfRest.current
    const step = Math.min(MOST_AT_ONCE, Math.max(1, speed, leastSpeed))
    setEnd(wholeCharacter(text, end + Math.round(step)))
  })
  useEffect(() => {
    if (!isBehind) return undefined
    const timer = setInterval(() => write(), intervalMs)
    return () => {
      clearInterval(timer)
      speedOfRest.current = 0
    }
  }, [isBehind, intervalMs])
  return text.slice(0, end)
}

/** Half an emoji would be drawn as a mark of its own. */
function wholeCharacter(text: string, end: number): number {
  const isHalf = /[\uD800-\uDBFF]/.test(text.charAt(end - 1))
  return Math.min(text.length, isHalf ? end + 1 : end)
}
