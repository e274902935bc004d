/*
 * Decides what the mascot says and for how long. Lines come from occasions that the component
 * names or from tasks that end, and both go into one state, where a timer clears them. Small talk
 * runs on separate timers and speaks through the function it is given.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { EndState } from '../../stores/tasks/agentTask'
import { onTaskEnd } from '../../stores/tasks/onTaskEnd'
import { OCCASIONS, pickLine, taskEndLine, type OccasionName } from './lines'
import { wasRemembered, remember } from './mascotStorage'

const GREETING_AFTER_MS = 1800
const IDLE_MS = 140_000
const TASK_LINE_MS = 6000

interface Line {
  text: string
  shownMs: number
}

/** Returns what the mascot says now. A new line replaces the last one. */
export function useSpeech() {
  const [line, setLine] = useState<Line>()
  useEffect(() => {
    if (!line) return
    // The extra argument makes the timer call setLine with undefined. A new line first runs the
    // cleanup, so an old timer cannot cut it short.
    const timer = setTimeout(setLine, line.shownMs, undefined)
    return () => clearTimeout(timer)
  }, [line])
  const speak = (occasion: OccasionName) => {
    const { lines, shownMs } = OCCASIONS[occasion]
    // A new object restarts the timer even if the text is the same as before.
    setLine({ text: pickLine(lines), shownMs })
  }

  const announceEnd = useEffectEvent((status: EndState, title: string) =>
    setLine({ text: taskEndLine(status, title), shownMs: TASK_LINE_MS }),
  )
  useEffect(() => onTaskEnd(({ status, title }) => announceEnd(status, title)), [])
  return { text: line?.text, speak }
}

/** Greets a new user once, and says something from time to time while the mascot is quiet. */
export function useSmallTalk(isQuiet: boolean, speak: (occasion: OccasionName) => void) {
  const greet = useEffectEvent(() => {
    // Noted only when the greeting is spoken, so a mascot that is removed within the first 1.8
    // seconds still greets next time.
    remember('welcomed')
    speak('greeting')
  })
  // Reads the current isQuiet at each tick without restarting the interval. A tick that finds the
  // mascot busy is skipped, and the next chance comes 140 seconds later.
  const chat = useEffectEvent(() => isQuiet && speak('idle'))
  useEffect(() => {
    const greeting = wasRemembered('welcomed') ? undefined : setTimeout(() => greet(), GREETING_AFTER_MS)
    const idle = setInterval(() => chat(), IDLE_MS)
    return () => {
      clearTimeout(greeting)
      clearInterval(idle)
    }
  }, [])
}
