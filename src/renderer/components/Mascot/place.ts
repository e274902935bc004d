import { coversNoWorkArea, type Box } from '../controls/layout/workAreas'
import { clamp } from '../controls/layout/ResizeHandle'

/** The top left corner of the mascot's box in the window. */
export interface Place {
  x: number
  y: number
}

export const WIDTH = 80
export const HEIGHT = 110
const MARGIN = 8
const GAP = 6

export const inWindow = ({ x, y }: Place): Place => ({
  x: clamp(x, MARGIN, Math.max(MARGIN, innerWidth - WIDTH - MARGIN)),
  y: clamp(y, MARGIN, Math.max(MARGIN, innerHeight - HEIGHT - MARGIN)),
})

/** Returns the default position, in the bottom right corner. */
export const home = (): Place => ({ x: innerWidth - WIDTH, y: innerHeight - HEIGHT })

/** Returns the part of the box that is visible: it has an empty space at the left. */
export const bodyAt = ({ x, y }: Place): Box => ({ x: x + 18, y, width: WIDTH - 18, height: HEIGHT })

export interface BubbleShape {
  width: number
  /** The distance from the box's left side to the bubble's. */
  shift: number
}

/**
 * Places the bubble above, beside or below the mascot, where it covers no work area. Returns false if there is no
 * such place.
 */
export function placeBubble(bubble: HTMLElement, { x, y }: Place, shapes: readonly BubbleShape[]): boolean {
  for (const { width, shift } of shapes) {
    bubble.style.width = `${width}px`
    const height = bubble.offsetHeight
    const left = Math.max(MARGIN, x - shift)
    const low = y + HEIGHT - MARGIN - height
    const places = [
      { x: left, y: y - GAP - height },
      { x: x - GAP - width, y: low },
      { x: x + WIDTH + GAP, y: low },
      { x: left, y: y + HEIGHT + GAP },
    ]
    const free = places.find(
      (place) => isInside({ ...place, width, height }) && coversNoWorkArea({ ...place, width, height }),
    )
    if (!free) continue
    bubble.style.translate = `${free.x}px ${free.y}px`
    return true
  }
  return false
}

const isInside = ({ x, y, width, height }: Box): boolean =>
  x >= 0 && y >= 0 && x + width <= innerWidth && y + height <= innerHeight
