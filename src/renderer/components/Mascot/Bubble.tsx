import { useLayoutEffect, useRef, type ComponentProps } from 'react'
import { placeBubble, type BubbleShape, type Place } from './place'

interface BubbleProps extends ComponentProps<'div'> {
  /** The mascot's position; undefined in the menu bar. */
  beside?: Place
  /** Possible shapes; the first that fits is used. */
  shapes: readonly BubbleShape[]
}

/** The mascot's speech or guide. It is shown at the menu bar if there is no free place beside the mascot. */
export function Bubble({ beside, shapes, className = '', ...rest }: BubbleProps) {
  const bubble = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = bubble.current!
    element.removeAttribute('data-in-bar')
    if (beside && placeBubble(element, beside, shapes)) return
    element.removeAttribute('style')
    element.dataset.inBar = ''
  })
  return <div ref={bubble} className={`mascot-bubble ${className}`} {...rest} />
}
