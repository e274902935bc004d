import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTypingSpeed } from '../../../../stores/typingSpeed'

/** The maximum delay behind the received text, while the text grows and after its end. */
const MAX_LAG_MS = 3000
const MAX_REST_MS = 600
/** Rendering more characters at once would block the page. */
const MAX_AT_ONCE = 500
/** If more text than this is pending, it is shown at once. */
const FAR_BEHIND = 100_000

/**
 * Reveals a growing text gradually, at the typing speed from the settings. Text that was there at the first render is
 * shown at once.
 */
export function usePacedText(text: string, isGrowing = false): string {
  const intervalMs = useTypingSpeed(({ typingIntervalMs }) => typingIntervalMs)
  const [end, setEnd] = useState(text.length)
  if (end > text.length) setEnd(text.length)
  const isBehind = end < text.length
  /** The speed for the rest of a finished text, which is constant. */
  const speedOfRest = useRef(0)

  const write = useEffectEvent(() => {
    const lag = text.length - end
    if (document.hidden || lag > FAR_BEHIND) return setEnd(text.length)
    const { typingNormalSpeed, typingAcceleratedSpeed } = useTypingSpeed.getState()
    const speed = isGrowing ? typingNormalSpeed + Math.random() : typingAcceleratedSpeed + 5 * Math.random()
    if (!isGrowing) speedOfRest.current = Math.max(speedOfRest.current, (lag * intervalMs) / MAX_REST_MS)
    const leastSpeed = isGrowing ? (lag * intervalMs) / MAX_LAG_MS : speedOfRest.current
    const step = Math.min(MAX_AT_ONCE, Math.max(1, speed, leastSpeed))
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

/** Avoids cutting an emoji in half. */
function wholeCharacter(text: string, end: number): number {
  const isHalf = /[\uD800-\uDBFF]/.test(text.charAt(end - 1))
  return Math.min(text.length, isHalf ? end + 1 : end)
}
