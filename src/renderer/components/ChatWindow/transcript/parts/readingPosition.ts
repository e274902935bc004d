import { useLayoutEffect } from 'react'
import { create } from 'zustand'

/** The number of frames until new rows have their final heights. */
const FRAMES_TO_SETTLE = 4

/** A reading position: the first visible element of the transcript. */
export interface ReadingPosition {
  rowKey: string
  /** Leads from the row to the element: the index of each child. */
  path: number[]
  /** The element's distance from the task's header, or from the top if it belongs to no task. */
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

/** Returns the reading position in a part of the transcript. */
export function positionIn(part: Element): ReadingPosition | undefined {
  for (const row of part.querySelectorAll<HTMLElement>('.row:not(.row-run)')) {
    const start = startOf(row)
    if (row.getBoundingClientRect().bottom <= start) continue
    const path = pathToVisible(row, start)
    return {
      rowKey: row.dataset.key!,
      path,
      offset: elementAt(row, path).getBoundingClientRect().top - start,
    }
  }
  return undefined
}

function pathToVisible({ children }: Element, start: number): number[] {
  const at = [...children].findIndex((child) => child.getBoundingClientRect().bottom > start)
  return at < 0 ? [] : [at, ...pathToVisible(children[at]!, start)]
}

const elementAt = (row: Element, path: number[]): Element =>
  path.reduce((element, at) => element.children[at] ?? element, row)

/** Scrolls to a reading position. Returns false if its row isn't rendered. */
export function scrollToPosition({ rowKey, path, offset }: ReadingPosition): boolean {
  const row = document.querySelector(`[data-key="${CSS.escape(rowKey)}"]`)
  if (!row) return false
  const scroller = scrollerOf(row)
  const adjust = (framesLeft: number) => {
    scroller.scrollTop += elementAt(row, path).getBoundingClientRect().top - startOf(row) - offset
    if (framesLeft > 0) requestAnimationFrame(() => adjust(framesLeft - 1))
  }
  adjust(FRAMES_TO_SETTLE)
  return true
}

/** Restores a reading position. `show` renders the row if it is far away, and returns whether the row exists. */
export function usePositionRestore(show: (rowKey: string) => boolean): void {
  const { place } = useRequestedPosition()
  useLayoutEffect(() => {
    if (place && (scrollToPosition(place) || !show(place.rowKey))) restorePosition()
  })
}

/** Returns where the visible part of a row starts: below its task's header, which is stuck to the top. */
function startOf(row: Element): number {
  const header = row.closest('section')?.querySelector('.row-run')
  return scrollerOf(row).getBoundingClientRect().top + (header?.getBoundingClientRect().height ?? 0)
}

const scrollerOf = (element: Element) => element.closest('.chat-scroller')!
