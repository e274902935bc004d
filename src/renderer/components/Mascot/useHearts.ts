import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { onTaskEnd } from '../../stores/tasks/onTaskEnd'

const BURST = 5
const FLOAT_MS = 1300

/** Returns the ids of the visible hearts, and a function that adds some. Completed tasks also add some. */
export function useHearts() {
  const [hearts, setHearts] = useState<number[]>([])
  const last = useRef(0)
  const burst = () => {
    const added = Array.from({ length: BURST }, () => ++last.current)
    setHearts((shown) => [...shown, ...added])
    setTimeout(() => setHearts((shown) => shown.filter((id) => !added.includes(id))), FLOAT_MS)
  }
  const showHearts = useEffectEvent(burst)
  useEffect(() => onTaskEnd(({ status }) => status === 'completed' && showHearts()), [])
  return [hearts, burst] as const
}
