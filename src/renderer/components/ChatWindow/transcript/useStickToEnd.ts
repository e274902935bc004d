import { useCallback, useRef, useState } from 'react'
import { positionIn, restorePosition, scrollToPosition, type ReadingPosition } from './parts/readingPosition'

const NEAR_PX = 32
/**
 * Events that show that the reader is scrolling. The browser also scrolls on its own, so scrolling counts as the
 * reader's only shortly after such an event.
 */
const READER_EVENTS = ['wheel', 'touchmove', 'pointerdown', 'keydown']
const SOON_MS = 1000

/** Where the reader has left conversations, by their ids. At the end, there is no entry. */
const leftAt = new Map<string, ReadingPosition>()

export const isLeftBeforeEnd = (conversationId: string): boolean => leftAt.has(conversationId)

/**
 * Keeps a growing conversation scrolled to its end, until the reader scrolls back. When it is shown again, it is
 * where the reader has left it.
 */
export function useStickToEnd(conversationId: string) {
  const [isAtEnd, setAtEnd] = useState(!leftAt.has(conversationId))
  const follower = useRef<ReturnType<typeof followEnd>>(undefined)

  const scrollerRef = useCallback(
    (scroller: HTMLElement | null) => {
      if (!scroller) return undefined
      follower.current = followEnd(scroller, conversationId, setAtEnd)
      return follower.current.stop
    },
    [conversationId],
  )
  const toEnd = useCallback(() => follower.current?.toEnd(), [])
  return { scrollerRef, isAtEnd, toEnd }
}

function followEnd(scroller: HTMLElement, conversationId: string, onChange: (isAtEnd: boolean) => void) {
  /**
   * Whether the former place was restored, and the reader hasn't scrolled since. It may seem to be the end until all
   * rows have their heights.
   */
  let isRestored = leftAt.has(conversationId)
  let isFollowing = !isRestored
  restorePosition(leftAt.get(conversationId))
  let isUnfolding = false
  let lastTop = 0
  let lastWidth = scroller.clientWidth
  let readerMovedAt = -SOON_MS
  const over = new AbortController()
  const passive = { passive: true, signal: over.signal }
  /** Returns whether there is a reading position: not while another view is shown, nor before the first rows. */
  const isDrawn = () => scroller.clientHeight > 0 && scroller.querySelector('.row') !== null
  const isNearEnd = () =>
    !isRestored &&
    scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < NEAR_PX &&
    !scroller.querySelector('[data-before-more]')
  const follow = (isWanted: boolean) => {
    isFollowing = isWanted
    if (isWanted) leftAt.delete(conversationId)
    onChange(isWanted)
  }
  const toEnd = () => {
    follow(true)
    scroller.scrollTop = scroller.scrollHeight
  }
  const onScroll = () => {
    const top = scroller.scrollTop
    if (!isDrawn()) return
    if (isNearEnd()) follow(true)
    else if (top < lastTop && performance.now() - readerMovedAt < SOON_MS) follow(false)
    lastTop = top
  }
  const onScrollEnd = () => {
    const place = isFollowing || !isDrawn() ? undefined : positionIn(scroller)
    if (place) leftAt.set(conversationId, place)
  }
  const onResize = new ResizeObserver(() => {
    if (!isDrawn()) return
    const place = scroller.clientWidth !== lastWidth && leftAt.get(conversationId)
    lastWidth = scroller.clientWidth
    if (isUnfolding) follow(isNearEnd())
    else if (isFollowing) toEnd()
    else {
      if (place) scrollToPosition(place) // the lines may have wrapped differently
      if (isNearEnd()) follow(true) // after enlarging the window, everything below may be visible
    }
    isUnfolding = false
  })
  for (const element of [scroller, scroller.firstElementChild]) if (element) onResize.observe(element)
  scroller.addEventListener('scroll', onScroll, passive)
  scroller.addEventListener('scrollend', onScrollEnd, passive)
  const onReader = () => {
    readerMovedAt = performance.now()
    isRestored = false
  }
  for (const type of READER_EVENTS) scroller.addEventListener(type, onReader, passive)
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
