import { useRef, useState, type PointerEvent } from 'react'
import { inWindow, type Place } from './place'

const CLICK_PX = 6

interface Press extends Place {
  /** The pointer's position on the mascot, set when dragging starts. */
  grip?: Place
}

interface Dragging {
  /** Returns the mascot's position when it is grabbed at `pointer`. */
  placeAt(pointer: Place): Place
  onMove(place: Place): void
  onDrop(place: Place): void
  /** Called when the mascot was pressed without moving it. */
  onClick(): void
}

/** Distinguishes clicks from drags, for mouse, touch and pen. */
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
      const drag = press.current
      if (!drag) return
      if (!drag.grip) {
        if (Math.hypot(clientX - drag.x, clientY - drag.y) <= CLICK_PX) return
        const { x, y } = placeAt(drag)
        drag.grip = { x: drag.x - x, y: drag.y - y }
        setDragging(true)
      }
      onMove(placeOf(drag.grip, clientX, clientY))
    },
    onPointerUp({ clientX, clientY }: PointerEvent) {
      const drag = press.current
      end()
      if (drag?.grip) onDrop(placeOf(drag.grip, clientX, clientY))
      else if (drag) onClick()
    },
    onPointerCancel: end,
  }
  return [isDragging, dragProps] as const
}

const placeOf = (grip: Place, x: number, y: number): Place => inWindow({ x: x - grip.x, y: y - grip.y })
