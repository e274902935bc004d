/*
 * Keeps zoom and offset in one state and turns them into a CSS transform for the caller's element.
 */
import { useState, type CSSProperties, type PointerEvent } from 'react'

const STEP = 0.25
const MIN_ZOOM = 0.25
const MAX_ZOOM = 4

const START = { zoom: 1, x: 0, y: 0 }

/** Lets the user move a diagram by dragging and change its size. */
export function useZoom() {
  const [view, setView] = useState(START)
  // Builds on the latest state, so quick clicks add up. From 1, twelve steps reach the limit of 4.
  const zoomBy = (step: number) =>
    setView((before) => ({ ...before, zoom: Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, before.zoom + step)) }))
  const drag = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    const { currentTarget, pointerId, clientX, clientY } = event
    event.preventDefault()
    // Capture keeps the moves coming when the pointer leaves the element, and losing it ends the
    // drag.
    currentTarget.setPointerCapture(pointerId)
    // Offsets are measured from where the drag began, so rounding errors don't accumulate.
    const move = (moved: globalThis.PointerEvent) =>
      setView({
        ...view,
        x: Math.round(view.x + moved.clientX - clientX),
        y: Math.round(view.y + moved.clientY - clientY),
      })
    currentTarget.addEventListener('pointermove', move)
    currentTarget.addEventListener(
      'lostpointercapture',
      () => currentTarget.removeEventListener('pointermove', move),
      {
        once: true,
      },
    )
  }
  const { zoom, x, y } = view
  // Compared by identity: `reset` restores this very object.
  const style: CSSProperties = view === START ? {} : { transform: `translate(${x}px, ${y}px) scale(${zoom})` }
  return {
    style,
    drag,
    enlarge: () => zoomBy(STEP),
    reduce: () => zoomBy(-STEP),
    reset: () => setView(START),
  }
}
