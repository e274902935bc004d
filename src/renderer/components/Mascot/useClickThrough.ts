/*
 * Tracks the pointer across the whole window and reports when a control lies beneath the mascot,
 * so that the component can let clicks through. Each move first tests the mascot's visible parts
 * and only then searches the elements under the pointer.
 */
import { useEffect, useState, type RefObject } from 'react'

const CONTROLS = `button, a, input, textarea, select, label, summary, [tabindex], [contenteditable],
  :is([role='button'], [role='tab'], [role='menuitem'], [role='option'], [role='treeitem'], [role='separator'])`

/** Returns whether the pointer is over a control behind the mascot. Clicks then go to that control. */
export function useClickThrough(mascot: RefObject<HTMLElement | null>): boolean {
  const [isClickThrough, setClickThrough] = useState(false)
  useEffect(() => {
    const look = ({ clientX, clientY, buttons }: PointerEvent) => {
      // While a button is pressed the answer stays as it was, so a drag that passes over a control
      // does not lose the mascot.
      if (buttons === 0) setClickThrough(isOverControl(mascot.current!, clientX, clientY))
    }
    // Capturing lets the hook see moves whose propagation is stopped further down.
    window.addEventListener('pointermove', look, { capture: true })
    return () => window.removeEventListener('pointermove', look, { capture: true })
  }, [mascot])
  return isClickThrough
}

function isOverControl(mascot: HTMLElement, x: number, y: number): boolean {
  // Compares rectangles instead of relying on hover events, which the mascot would no longer get
  // once it lets the pointer through.
  const isNear = [...mascot.querySelectorAll('.mascot-dog, .mascot-tools')].some((part) => {
    const { left, top, right, bottom } = part.getBoundingClientRect()
    return x >= left && x <= right && y >= top && y <= bottom
  })
  if (!isNear) return false
  // Elements come topmost first, so this is the first one behind the mascot. Its closest ancestor
  // counts too, as with an icon inside a button.
  const below = document.elementsFromPoint(x, y).find((element) => !mascot.contains(element))
  return below?.closest(CONTROLS) != null
}
