import { openPathInTab } from '../tabs/openFile'
import { revealPlace, type Place } from '../tabs/places'
import { tabById, useTabs } from '../tabs/useTabs'

/** Cursor positions that are fewer lines apart count as the same place. */
const NEAR_LINES = 10
const MAX_KEPT = 50

interface VisitedPlace {
  tabId: string
  /** Opens the file again if its tab has been closed. */
  path?: string
  place: Place
}

/** The places that the user has visited, in order, and the index of the current one. */
let visitedPlaces: VisitedPlace[] = []
let currentIndex = -1
let lastEdit: VisitedPlace | null = null

const visitedPlaceAt = (tabId: string, place: Place): VisitedPlace => ({
  tabId,
  path: tabById(tabId)?.path,
  place,
})

function areNear(one: VisitedPlace | undefined, other: VisitedPlace): boolean {
  const isSameFile = one && (one.path ? one.path === other.path : one.tabId === other.tabId)
  return Boolean(isSameFile) && Math.abs(one!.place.line - other.place.line) < NEAR_LINES
}

/** Records the cursor's place. A jump adds a new place and removes those that "forward" would lead to. */
export function visit(tabId: string, place: Place): void {
  const stop = visitedPlaceAt(tabId, place)
  if (areNear(visitedPlaces[currentIndex], stop)) {
    visitedPlaces[currentIndex] = stop
    return
  }
  visitedPlaces = [...visitedPlaces.slice(0, currentIndex + 1), stop].slice(-MAX_KEPT)
  currentIndex = visitedPlaces.length - 1
}

export function rememberEdit(tabId: string, place: Place): void {
  lastEdit = visitedPlaceAt(tabId, place)
}

/** Goes to the previous place, or to the current one if its tab isn't active. */
export const goBack = (): void => {
  const isThere = useTabs.getState().activeTabId === visitedPlaces[currentIndex]?.tabId
  goTo(isThere ? currentIndex - 1 : currentIndex)
}
export const goForward = (): void => goTo(currentIndex + 1)

export function goToLastEdit(): void {
  if (lastEdit) void returnTo(lastEdit)
}

function goTo(index: number): void {
  const stop = visitedPlaces[index]
  if (!stop) return
  currentIndex = index
  void returnTo(stop)
}

async function returnTo({ tabId, path, place }: VisitedPlace): Promise<void> {
  if (path) return openPathInTab(path, undefined, place)
  if (!tabById(tabId)) return
  useTabs.setState({ activeTabId: tabId })
  revealPlace(tabId, place)
}
