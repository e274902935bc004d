import { create } from 'zustand'

/** A place in a text. Lines and columns are counted from 1. */
export interface Place {
  line: number
  column: number
  /** The end of the range to select. */
  end?: { line: number; column: number }
  /** Set if the user didn't ask to go there. The focus then stays where the user is typing. */
  isAutomatic?: boolean
}

interface Places {
  /** The cursor position in the active tab. */
  cursor: Place
  /** A request to move a tab's cursor and scroll there. The pane that shows the tab handles it. */
  wanted: { tabId: string; place: Place } | null
}

export const usePlaces = create<Places>()(() => ({ cursor: { line: 1, column: 1 }, wanted: null }))

/** The last cursor position in each tab. */
export const cursors = new Map<string, Place>()

export function revealPlace(tabId: string, place: Place): void {
  cursors.set(tabId, place)
  usePlaces.setState({ wanted: { tabId, place } })
}
