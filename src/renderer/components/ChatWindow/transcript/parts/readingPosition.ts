import { useLayoutEffect } from 'react'
import { create } from 'zustand'

/** The number of frames until new rows have their final heights. */
const FRAMES_TO_SETTLE = 4

/** A reading position: a row and its distance from the task's header, or from the top if it belongs to no task. */
export interface ReadingPosition {
  rowKey: string
  offset: number
}

const useRequestedPosition = create<{ place?: ReadingPosition }>()(() => ({}))

/** Scrolls back to a reading position. */
export const restorePosition = (place?: ReadingPosition): void => useRequestedPosition.setState({ place })

/** Returns the reading position in a task whose header is stuck to the top; undefined at the task's beginning. */
export function positionBelow(header: Element): ReadingPosition | undefined {
  const isStuck = header.getBoundingClientRect().top <= scrollerOf(header).getBoundingClientRect().top + 1
  return isStuck ? positionIn(header.closest('section')!) : undefined
}

/** Returns the reading position in a part of the transcript: its first row that is visible. */
export function positionIn(part: Element): ReadingPosition | undefined {
  for (const row of part.querySelectorAll<HTMLElement>('.row:not(.row-run)')) {
    const { top, bottom } = row.getBoundingClientRect()
    const start = startOf(row)
    if (bottom > start) return { rowKey: row.dataset.key!, offset: top - start }
  }
  return undefined
}

/** Restores a reading position. `show` renders the row if it is far away, and returns whether the row exists. */
export function usePositionRestore(show: (rowKey: string) => boolean): void {
  const { place } = useRequestedPosition()
  useLayoutEffect(() => {
    if (!place) return
    const row = document.querySelector(`[data-key="${CSS.escape(place.rowKey)}"]`)
    if (!row) return show(place.rowKey) ? undefined : restorePosition()
    const scroller = scrollerOf(row)
    const adjust = (framesLeft: number) => {
      scroller.scrollTop += row.getBoundingClientRect().top - startOf(row) - place.offset
      if (framesLeft > 0) requestAnimationFrame(() => adjust(framesLeft - 1))
    }
    adjust(FRAMES_TO_SETTLE)
    restorePosition()
  })
}

/** Returns where the visible part of a row starts: below its task's header, which is stuck to the top. */
function startOf(row: Element): number {
  const header = row.closest('section')?.querySelector('.row-run')
  return scrollerOf(row).getBoundingClientRect().top + (header?.getBoundingClientRect().height ?? 0)
}

const scrollerOf = (element: Element) => element.closest('.chat-scroller')!
