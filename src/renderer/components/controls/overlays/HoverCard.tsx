import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import './hoverCard.css'

/** The delay before a card is shown, so that it doesn't appear when the pointer only passes. */
const SHOW_AFTER_MS = 200
const HIDE_AFTER_MS = 150

interface Hovered<Subject> {
  subject: Subject
  /** The position of the hovered element. */
  anchor: DOMRect
}

/** Returns the item under the pointer. It stays until the pointer has left both the item and its card. */
export function useHovered<Subject>() {
  const [hovered, setHovered] = useState<Hovered<Subject>>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const stay = () => clearTimeout(timer.current)
  useEffect(() => () => clearTimeout(timer.current), [])
  return {
    hovered,
    enter(subject: Subject, element: Element) {
      stay()
      const anchor = element.getBoundingClientRect()
      timer.current = setTimeout(setHovered, SHOW_AFTER_MS, { subject, anchor })
    },
    leave() {
      stay()
      timer.current = setTimeout(setHovered, HIDE_AFTER_MS, undefined)
    },
    cardProps: { onPointerEnter: stay, onPointerLeave: () => setHovered(undefined) },
  }
}

export interface HoverCardProps {
  anchor: DOMRect
  /** The side on which the card and the element are aligned. */
  align?: 'left' | 'right'
  className?: string
  onPointerEnter(): void
  onPointerLeave(): void
  children: ReactNode
}

/** A card that is shown above an element, or below it if there is no room. */
export function HoverCard({ anchor, align = 'right', className = '', children, ...pointer }: HoverCardProps) {
  const card = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = card.current
    if (!element) return
    element.showPopover()
    const { width, height } = element.getBoundingClientRect()
    Object.assign(element.style, placeBeside(anchor, align, width, height))
  }, [anchor, align])
  return (
    <div ref={card} className={`hover-card ${className}`} role="tooltip" popover="manual" {...pointer}>
      {children}
    </div>
  )
}

const GAP_PX = 8

function placeBeside(anchor: DOMRect, align: 'left' | 'right', width: number, height: number) {
  const { top, bottom } = anchor
  const wanted = align === 'left' ? anchor.left : anchor.right - width
  const left = Math.max(GAP_PX, Math.min(wanted, innerWidth - width - GAP_PX))
  const above = top - GAP_PX - height
  const y = above >= 0 ? above : Math.min(bottom + GAP_PX, innerHeight - height - GAP_PX)
  return { left: `${left}px`, top: `${Math.max(GAP_PX, y)}px` }
}
