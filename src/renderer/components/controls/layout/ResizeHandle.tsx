import { useRef } from 'react'
import './handle.css'

interface HandleProps {
  direction: 'column' | 'row'
  label: string
  /** Called with the pointer's position in the window while dragging. */
  onDrag(pointer: { x: number; y: number }): void
}

/** A separator that resizes two regions by dragging. */
export function ResizeHandle({ direction, label, onDrag }: HandleProps) {
  const isDragging = useRef(false)
  const setDragging = (event: React.PointerEvent<HTMLDivElement>, isNowDragging: boolean) => {
    isDragging.current = isNowDragging
    event.currentTarget.toggleAttribute('data-dragging', isNowDragging)
  }
  return (
    <div
      className="handle"
      role="separator"
      aria-label={label}
      data-direction={direction}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId)
        event.preventDefault() // prevents selecting text
        setDragging(event, true)
      }}
      onPointerMove={({ clientX, clientY }) => isDragging.current && onDrag({ x: clientX, y: clientY })}
      onLostPointerCapture={(event) => setDragging(event, false)}
    />
  )
}

/** Limits a number. If the bounds contradict each other, the lower one is used. */
export const clamp = (size: number, least: number, most: number): number =>
  Math.min(Math.max(size, least), most)
