/*
 * Scrolls a list to its end when the list or its frame changes size, until the reader scrolls up,
 * and resumes within 32 pixels of the end. The callback ref attaches plain listeners to the
 * current element. Whether to stick is decided there, and React state passes it on for rendering.
 */
import { useCallback, useRef, useState } from 'react'

const NEAR_PX = 32

/** Keeps a growing list at its end, as long as the reader is there. */
export function useStickToEnd() {
  const [isAtEnd, setAtEnd] = useState(true)
  const scroller = useRef<HTMLElement | null>(null)
  const stop = useRef<(() => void) | undefined>(undefined)

  const toEnd = useCallback(() => {
    // The resulting scroll event makes the listener stick again.
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight })
    setAtEnd(true)
  }, [])

  const scrollerRef = useCallback((element: HTMLElement | Window | null) => {
    // The former element's listeners must go first, also when the element is null.
    stop.current?.()
    scroller.current = element instanceof HTMLElement ? element : null
    stop.current = scroller.current ? stickToEnd(scroller.current, setAtEnd) : undefined
  }, [])

  return { scrollerRef, isAtEnd, toEnd }
}

function stickToEnd(scroller: HTMLElement, tell: (isAtEnd: boolean) => void): () => void {
  let isSticking = true
  let last = { top: 0, height: 0 }
  const onScroll = () => {
    const { scrollTop: top, scrollHeight: height, clientHeight } = scroller
    if (height - top - clientHeight < NEAR_PX) isSticking = true
    else if (top < last.top && height >= last.height) isSticking = false // the reader, not a shrinking list
    last = { top, height }
    tell(isSticking)
  }
  // Observing an element also reports its initial size, which brings a new list to its end.
  const onResize = new ResizeObserver(() => {
    if (isSticking) scroller.scrollTop = scroller.scrollHeight
  })
  const list = scroller.querySelector('[data-testid="virtuoso-item-list"]')
  if (list) onResize.observe(list)
  onResize.observe(scroller)
  scroller.addEventListener('scroll', onScroll, { passive: true })
  return () => {
    onResize.disconnect()
    scroller.removeEventListener('scroll', onScroll)
  }
}
