import { useRef, useState, type PointerEvent } from 'react'
import { inWindow, type Place } from './place'

const CLICK_PX = 6

interface Press extends Place {
  /** Where the pointer holds it, once it moves. */
  grip?: Place
}

interface Dragging {
  /** Where it is when it is taken up there. */
  placeAt(pointer: Place): Place
  onMove(place: Place): void
  onDrop(place: Place): void
  /** Pressed and let go without a move. */
  onClick(): void
}

/** Tells a click from a drag, with mouse, touch and pen alike. */
export function useDragging({ placeAt, onMove, onDrop, onClick }: Dragging) {
  const press = useRef<Press>(undefined)
  const [isDragging, setDragging] = useState(false)
  const end = () => {
    press.current = undefined
    setDragging(false)
  }
  const dragProps = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return
      event.currentTarget.setPointerCapture(event.pointerId)
      press.current = { x: event.clientX, y: event.clientY }
    },
    onPointerMove({ clientX, clientY }: PointerEvent) {
      const held = press.current
      if (!held) return
      if (!held.grip) {
        if (Math.hypot(clientX - held.x, clientY - held.y) <= CLICK_PX) return
        const { x, y } = placeAt(held)
        held.grip = { x: held.x - x, y: held.y - y }
        setDragging(true)
      }
      onMove(placeOf(held.grip, clientX, clientY))
    },
    onPointerUp({ clientX, clientY }: PointerEvent) {
      const held = press.current
      end()
      if (held?.grip) onDrop(placeOf(held.grip, clientX, clientY))
      else if (held) onClick()
    },
    onPointerCancel: end,
  }
  return [isDragging, dragProps] as const
}

const placeOf = (grip: Place, x: number, y: number): Place => inWindow({ x: x - grip.x, y: y - grip.y })
