import { useCallback, useRef, useState } from 'react'

const NEAR_PX = 32
/** A list that measures its rows scrolls by itself, too: only soon after one of these the reader did. */
const READER_EVENTS = ['wheel', 'touchmove', 'pointerdown', 'keydown']
const SOON_MS = 1000

/** Keeps a growing list at its end, as long as the reader is there. */
export function useStickToEnd() {
  const [isAtEnd, setAtEnd] = useState(true)
  const follower = useRef<ReturnType<typeof followEnd>>(undefined)

  const scrollerRef = useCallback((element: HTMLElement | Window | null) => {
    follower.current?.stop()
    follower.current = element instanceof HTMLElement ? followEnd(element, setAtEnd) : undefined
  }, [])
  const toEnd = useCallback(() => follower.current?.toEnd(), [])
  return { scrollerRef, isAtEnd, toEnd }
}

function followEnd(scroller: HTMLElement, tell: (isAtEnd: boolean) => void) {
  let isFollowing = true
  let lastTop = 0
  let readerMovedAt = -SOON_MS
  const over = new AbortController()
  const passive = { passive: true, signal: over.signal }
  const toEnd = () => {
    isFollowing = true
    scroller.scrollTop = scroller.scrollHeight
  }
  const onScroll = () => {
    const { scrollTop: top, scrollHeight: height, clientHeight } = scroller
    if (height - top - clientHeight < NEAR_PX) isFollowing = true
    else if (top < lastTop && performance.now() - readerMovedAt < SOON_MS) isFollowing = false
    lastTop = top
    tell(isFollowing)
  }
  // Rows are measured only when they are drawn, so the end moves away while it is being reached.
  const onResize = new ResizeObserver(() => isFollowing && toEnd())
  const list = scroller.querySelector('[data-testid="virtuoso-item-list"]')
  for (const element of [scroller, list]) if (element) onResize.observe(element)
  scroller.addEventListener('scroll', onScroll, passive)
  for (const type of READER_EVENTS)
    scroller.addEventListener(type, () => void (readerMovedAt = performance.now()), passive)
  return {
    toEnd,
    stop() {
      onResize.disconnect()
      over.abort()
    },
  }
}
