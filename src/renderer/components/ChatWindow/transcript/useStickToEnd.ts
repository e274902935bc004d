import { useCallback, useRef, useState } from 'react'

const NEAR_PX = 32
/**
 * Events that show that the reader is scrolling. The browser also scrolls on its own, so scrolling counts as the
 * reader's only shortly after such an event.
 */
const READER_EVENTS = ['wheel', 'touchmove', 'pointerdown', 'keydown']
const SOON_MS = 1000

/** Keeps a growing list scrolled to its end, until the reader scrolls back. */
export function useStickToEnd() {
  const [isAtEnd, setAtEnd] = useState(true)
  const follower = useRef<ReturnType<typeof followEnd>>(undefined)

  const scrollerRef = useCallback((scroller: HTMLElement | null) => {
    if (!scroller) return undefined
    follower.current = followEnd(scroller, setAtEnd)
    return follower.current.stop
  }, [])
  const toEnd = useCallback(() => follower.current?.toEnd(), [])
  return { scrollerRef, isAtEnd, toEnd }
}

function followEnd(scroller: HTMLElement, onChange: (isAtEnd: boolean) => void) {
  let isFollowing = true
  let isUnfolding = false
  let lastTop = 0
  let readerMovedAt = -SOON_MS
  const over = new AbortController()
  const passive = { passive: true, signal: over.signal }
  const isNearEnd = () =>
    scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < NEAR_PX &&
    !scroller.querySelector('[data-before-more]')
  const follow = (isWanted: boolean) => {
    isFollowing = isWanted
    onChange(isWanted)
  }
  const toEnd = () => {
    follow(true)
    scroller.scrollTop = scroller.scrollHeight
  }
  const onScroll = () => {
    const top = scroller.scrollTop
    if (isNearEnd()) follow(true)
    else if (top < lastTop && performance.now() - readerMovedAt < SOON_MS) follow(false)
    lastTop = top
  }
  const onResize = new ResizeObserver(() => {
    if (isUnfolding) follow(isNearEnd())
    else if (isFollowing) toEnd()
    else if (isNearEnd()) follow(true) // after enlarging the window, everything below may be visible
    isUnfolding = false
  })
  for (const element of [scroller, scroller.firstElementChild]) if (element) onResize.observe(element)
  scroller.addEventListener('scroll', onScroll, passive)
  for (const type of READER_EVENTS)
    scroller.addEventListener(type, () => void (readerMovedAt = performance.now()), passive)
  // A reader who expands something continues to read there.
  const onClick = ({ target }: Event) => {
    isUnfolding = target instanceof Element && target.closest('[aria-expanded]') !== null
    if (isUnfolding) follow(false)
  }
  scroller.addEventListener('click', onClick, { capture: true, signal: over.signal })
  return {
    toEnd,
    stop() {
      onResize.disconnect()
      over.abort()
    },
  }
}
