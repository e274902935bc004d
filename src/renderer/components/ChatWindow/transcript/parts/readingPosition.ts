import { useLayoutEffect } from 'react'
import { create } from 'zustand'

/** The number of frames until new rows have their final heights. */
const FRAMES_TO_SETTLE = 4

/** A reading position: a row and its distance from the task's header. */
export interface ReadingPosition {
  rowKey: string
  offset: number
}

const useRequestedPosition = create<{ place?: ReadingPosition }>()(() => ({}))

/** Scrolls back to a reading position. */
export const restorePosition = (place?: ReadingPosition): void => useRequestedPosition.setState({ place })

/** Returns the reading position in a task whose header is stuck to the top; undefined at the task's beginning. */
export function positionBelow(header: Element): ReadingPosition | undefined {
  const { top, bottom } = header.getBoundingClientRect()
  if (top > scrollerOf(header).getBoundingClientRect().top + 1) return undefined
  const rows = [...header.closest('section')!.querySelectorAll<HTMLElement>('.row:not(.row-run)')]
  const row = rows.find((each) => each.getBoundingClientRect().bottom > bottom)
  return row && { rowKey: row.dataset.key!, offset: row.getBoundingClientRect().top - bottom }
}

/** Restores a reading position. `show` renders the row if it is far away, and returns whether the row exists. */
export function usePositionRestore(show: (rowKey: string) => boolean): void {
  const { place } = useRequestedPosition()
  useLayoutEffect(() => {
    if (!place) return
    const row = document.querySelector(`[data-key="${CSS.escape(place.rowKey)}"]`)
    if (!row) return show(place.rowKey) ? undefined : restorePosition()
    const header = row.closest('section')!.querySelector('.row-run')!.getBoundingClientRect()
    const scroller = scrollerOf(row)
    const wanted = scroller.getBoundingClientRect().top + header.height + place.offset
    const adjust = (framesLeft: number) => {
      scroller.scrollTop += row.getBoundingClientRect().top - wanted
      if (framesLeft > 0) requestAnimationFrame(() => adjust(framesLeft - 1))
    }
    adjust(FRAMES_TO_SETTLE)
    restorePosition()
  })
}

const scrollerOf = (element: Element) => element.closest('.chat-scroller')!
