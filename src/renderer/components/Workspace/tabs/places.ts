import { create } from 'zustand'

/** Lines and columns count from 1. */
export interface Place {
  line: number
  column: number
  /** Of what is to be marked there. */
  end?: { line: number; column: number }
  /** Nobody has asked to go there: whoever types elsewhere goes on. */
  isUnasked?: boolean
}

interface Places {
  /** The cursor of the active tab. */
  cursor: Place
  /** Where a tab's cursor is to go, in the middle of the view. The pane that shows the tab takes it. */
  wanted: { tabId: string; place: Place } | null
}

export const usePlaces = create<Places>()(() => ({ cursor: { line: 1, column: 1 }, wanted: null }))

/** Where the cursor stands in each tab, or stood when it was left. */
export const cursors = new Map<string, Place>()

export function revealPlace(tabId: string, place: Place): void {
  cursors.set(tabId, place)
  usePlaces.setState({ wanted: { tabId, place } })
}
