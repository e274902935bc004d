import { useLayoutEffect, useRef, type ComponentProps } from 'react'
import { placeBubble, type BubbleShape, type Place } from './place'

interface BubbleProps extends ComponentProps<'div'> {
  /** The mascot's position; undefined in the menu bar. */
  beside?: Place
  /** Possible shapes; the first that fits is used. */
  shapes: readonly BubbleShape[]
}

export function Bubble({ beside, shapes, className = '', ...rest }: BubbleProps) {
  const bubble = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (beside) return placeBubble(bubble.current!, beside, shapes)
    bubble.current!.removeAttribute('style')
  })
  return <div ref={bubble} className={`mascot-bubble ${className}`} {...rest} />
}
