import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { onTaskEnd } from '../../stores/tasks/onTaskEnd'

const BURST = 5
const FLOAT_MS = 1300

/** Those that float at the moment, by their numbers. A task that is done brings some, too. */
export function useHearts() {
  const [hearts, setHearts] = useState<number[]>([])
  const last = useRef(0)
  const burst = () => {
    const added = Array.from({ length: BURST }, () => ++last.current)
    setHearts((shown) => [...shown, ...added])
    setTimeout(() => setHearts((shown) => shown.filter((id) => !added.includes(id))), FLOAT_MS)
  }
  const rejoice = useEffectEvent(burst)
  useEffect(() => onTaskEnd(({ status }) => status === 'completed' && rejoice()), [])
  return [hearts, burst] as const
}
