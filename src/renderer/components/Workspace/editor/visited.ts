import { openPathInTab } from '../tabs/openFile'
import { revealPlace, type Place } from '../tabs/places'
import { tabById, useTabs } from '../tabs/useTabs'

/** Cursor positions that are fewer lines apart count as the same place. */
const NEAR_LINES = 10
const MAX_KEPT = 50

interface Stop {
  tabId: string
  /** Opens the file again if its tab has been closed. */
  path?: string
  place: Place
}

/** The places that the user has visited, in order, and the index of the current one. */
let stops: Stop[] = []
let here = -1
let lastEdit: Stop | null = null

const stopAt = (tabId: string, place: Place): Stop => ({ tabId, path: tabById(tabId)?.path, place })

function areNear(one: Stop | undefined, other: Stop): boolean {
  const isSameFile = one && (one.path ? one.path === other.path : one.tabId === other.tabId)
  return Boolean(isSameFile) && Math.abs(one!.place.line - other.place.line) < NEAR_LINES
}

/** Records the cursor's place. A jump adds a new place and removes those that "forward" would lead to. */
export function visit(tabId: string, place: Place): void {
  const stop = stopAt(tabId, place)
  if (areNear(stops[here], stop)) {
    stops[here] = stop
    return
  }
  stops = [...stops.slice(0, here + 1), stop].slice(-MAX_KEPT)
  here = stops.length - 1
}

export function rememberEdit(tabId: string, place: Place): void {
  lastEdit = stopAt(tabId, place)
}

/** Goes to the previous place, or to the current one if its tab isn't active. */
export const goBack = (): void => {
  const isThere = useTabs.getState().activeTabId === stops[here]?.tabId
  goTo(isThere ? here - 1 : here)
}
export const goForward = (): void => goTo(here + 1)

export function goToLastEdit(): void {
  if (lastEdit) void returnTo(lastEdit)
}

function goTo(index: number): void {
  const stop = stops[index]
  if (!stop) return
  here = index
  void returnTo(stop)
}

async function returnTo({ tabId, path, place }: Stop): Promise<void> {
  if (path) return openPathInTab(path, undefined, place)
  if (!tabById(tabId)) return
  useTabs.setState({ activeTabId: tabId })
  revealPlace(tabId, place)
}
