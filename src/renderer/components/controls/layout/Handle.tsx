import { useRef } from 'react'
import './handle.css'

interface HandleProps {
  direction: 'column' | 'row'
  label: string
  /** Told the pointer's place in the window while it drags. */
  onDrag(pointer: { x: number; y: number }): void
}

/** The line between two regions, which sizes them. The pointer stays with it, whatever lies under it. */
export function Handle({ direction, label, onDrag }: HandleProps) {
  const isDragging = useRef(false)
  const hold = (event: React.PointerEvent<HTMLDivElement>, isHeld: boolean) => {
    isDragging.current = isHeld
    event.currentTarget.toggleAttribute('data-dragging', isHeld)
  }
  return (
    <div
      className="handle"
      role="separator"
      aria-label={label}
      data-direction={direction}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId)
        event.preventDefault() // marks no text on its way
        hold(event, true)
      }}
      onPointerMove={({ clientX, clientY }) => isDragging.current && onDrag({ x: clientX, y: clientY })}
      onLostPointerCapture={(event) => hold(event, false)}
    />
  )
}

/** The lower bound counts first. */
export const within = (size: number, least: number, most: number): number =>
  Math.min(Math.max(size, least), most)
