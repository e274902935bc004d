import { useLayoutEffect, useRef, type ComponentProps } from 'react'
import { placeBubble, type BubbleShape, type Place } from './place'

interface BubbleProps extends ComponentProps<'div'> {
  /** 小栖's place; in the menu bar it has none. */
  beside?: Place
  /** The first that finds room is taken. */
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
