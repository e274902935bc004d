import { useLayoutEffect, useRef, type UIEvent } from 'react'

/** Keeps an element scrolled to its end whenever `last` changes, unless the user has scrolled up. */
export function useStickToEnd<Place extends HTMLElement>(last: unknown) {
  const ref = useRef<Place>(null)
  const isAtEnd = useRef(true)
  const top = useRef(0)
  useLayoutEffect(() => {
    if (last && isAtEnd.current) ref.current?.scrollTo(0, ref.current.scrollHeight)
  }, [last])
  const onScroll = ({ currentTarget: { scrollTop, scrollHeight, clientHeight } }: UIEvent) => {
    const isUp = scrollTop < top.current // otherwise the element has become smaller
    top.current = scrollTop
    if (scrollTop + clientHeight > scrollHeight - 8) isAtEnd.current = true
    else if (isUp) isAtEnd.current = false
  }
  return { ref, onScroll }
}
