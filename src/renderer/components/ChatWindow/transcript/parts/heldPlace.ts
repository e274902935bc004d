import { useLayoutEffect } from 'react'
import { create } from 'zustand'

/** Rows have their true heights only once they were drawn. */
const FRAMES_TO_SETTLE = 4

/** The row that a reader is at, and how far below the header of its task it begins. */
export interface Place {
  rowKey: string
  offset: number
}

const useWanted = create<{ place?: Place }>()(() => ({}))

/** Has the reader stand there again. */
export const returnTo = (place?: Place): void => useWanted.setState({ place })

/** Where the reader is in a task whose header stays in sight above; nowhere when he is at its beginning. */
export function placeUnder(header: Element): Place | undefined {
  const { top, bottom } = header.getBoundingClientRect()
  if (top > scrollerOf(header).getBoundingClientRect().top + 1) return undefined
  const rows = [...header.closest('section')!.querySelectorAll<HTMLElement>('.row:not(.row-run)')]
  const row = rows.find((each) => each.getBoundingClientRect().bottom > bottom)
  return row && { rowKey: row.dataset.key!, offset: row.getBoundingClientRect().top - bottom }
}

/** `show` has the row drawn, which may be far away; it answers whether there is such a row. */
export function useWantedPlace(show: (rowKey: string) => boolean): void {
  const { place } = useWanted()
  useLayoutEffect(() => {
    if (!place) return
    const row = document.querySelector(`[data-key="${CSS.escape(place.rowKey)}"]`)
    if (!row) return show(place.rowKey) ? undefined : returnTo()
    const header = row.closest('section')!.querySelector('.row-run')!.getBoundingClientRect()
    const scroller = scrollerOf(row)
    const wanted = scroller.getBoundingClientRect().top + header.height + place.offset
    const adjust = (framesLeft: number) => {
      scroller.scrollTop += row.getBoundingClientRect().top - wanted
      if (framesLeft > 0) requestAnimationFrame(() => adjust(framesLeft - 1))
    }
    adjust(FRAMES_TO_SETTLE)
    returnTo()
  })
}

const scrollerOf = (element: Element) => element.closest('.chat-scroller')!
