import { useEffect, useSyncExternalStore, type RefObject } from 'react'
import { clamp } from '../../controls/layout/ResizeHandle'

const FAR_PX = 400
const EVERY_MS = 5000
/** Blinking only takes two frames. The longer gestures are rarer, because they keep the browser rendering. */
const GESTURES = ['blink', 'blink', 'ears', 'blink', 'blink', 'tail'] as const
const GESTURE_MS = { blink: 160, ears: 800, tail: 1300 }

/**
 * Makes the mascot move now and then and look at the pointer. Only CSS attributes are changed, and nothing
 * runs while the page is hidden, so this uses almost no processor time.
 */
export function useGestures(dog: RefObject<HTMLElement | null>): void {
  const isSeen = useSyncExternalStore(onVisibilityChange, () => !document.hidden)
  useEffect(() => (isSeen ? follow(dog.current!) : undefined), [dog, isSeen])
  useEffect(() => (isSeen ? move(dog.current!) : undefined), [dog, isSeen])
}

function onVisibilityChange(listener: () => void) {
  document.addEventListener('visibilitychange', listener)
  return () => document.removeEventListener('visibilitychange', listener)
}

function move(dog: HTMLElement): () => void {
  let at = 0
  let end: ReturnType<typeof setTimeout>
  const timer = setInterval(() => {
    const gesture = GESTURES[at++ % GESTURES.length]!
    dog.dataset.gesture = gesture
    end = setTimeout(() => delete dog.dataset.gesture, GESTURE_MS[gesture])
  }, EVERY_MS)
  return () => {
    clearInterval(timer)
    clearTimeout(end)
    delete dog.dataset.gesture
  }
}

function follow(dog: HTMLElement): () => void {
  let frame = 0
  const look = ({ clientX, clientY }: PointerEvent) => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      const { left, top, width, height } = dog.getBoundingClientRect()
      const lookOffset = (distance: number) => String(clamp(distance / FAR_PX, -1, 1))
      dog.style.setProperty('--look-x', lookOffset(clientX - left - width / 2))
      dog.style.setProperty('--look-y', lookOffset(clientY - top - height / 2))
    })
  }
  window.addEventListener('pointermove', look)
  return () => {
    cancelAnimationFrame(frame)
    window.removeEventListener('pointermove', look)
  }
}
