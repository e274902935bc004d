import { useSyncExternalStore } from 'react'
import { parseRecord } from '../../../shared/record'
import { changeSetting, getSetting, subscribeSettings } from '../../storage/settingsDb'

const SETTING = 'artifact_places'
const MAX_PLACES = 1000

type PlaceNow = (path: string) => string
let read: { stored: string | null; placeNow: PlaceNow } | undefined

/**
 * Returns a function that finds a document's current path,
 * since the user may have moved it after it was created.
 */
export function artifactPlaces(): PlaceNow {
  const stored = getSetting(SETTING)
  if (read && read.stored === stored) return read.placeNow
  const places = new Map(entriesOf(stored))
  read = { stored, placeNow: (path) => places.get(path) ?? path }
  return read.placeNow
}

export const useArtifactPlaces = (): PlaceNow => useSyncExternalStore(subscribeSettings, artifactPlaces)

export const rememberPlaces = (moves: [from: string, to: string][]): Promise<void> =>
  changeSetting(SETTING, (stored) =>
    JSON.stringify(Object.fromEntries([...entriesOf(stored), ...moves].slice(-MAX_PLACES))),
  )

/** Resets a document's path after it was written again at its original place. */
export async function forgetPlace(path: string): Promise<void> {
  if (artifactPlaces()(path) !== path) await rememberPlaces([[path, path]])
}

const entriesOf = (stored: string | null) =>
  Object.entries(parseRecord(stored) ?? {}).filter(
    (place): place is [string, string] => typeof place[1] === 'string',
  )
