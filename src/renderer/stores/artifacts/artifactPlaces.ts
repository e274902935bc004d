import { useSyncExternalStore } from 'react'
import { parseRecord } from '../../../shared/record'
import { changeSetting, getSetting, subscribeSettings } from '../../storage/settingsDb'

const SETTING = 'artifact_places'
const MAX_PLACES = 1000

type PlaceNow = (path: string) => string
let read: { stored: string | null; placeNow: PlaceNow } | undefined

/** Tells where a document lies, which may have been brought to a folder since it was made. */
export function artifactPlaces(): PlaceNow {
  const stored = getSetting(SETTING)
  if (read && read.stored === stored) return read.placeNow
  const places = new Map(entriesOf(stored))
  read = { stored, placeNow: (path) => places.get(path) ?? path }
  return read.placeNow
}

export const useArtifactPlaces = (): PlaceNow => useSyncExternalStore(subscribeSettings, artifactPlaces)

export const rememberPlaces = (brought: [from: string, to: string][]): Promise<void> =>
  changeSetting(SETTING, (stored) =>
    JSON.stringify(Object.fromEntries([...entriesOf(stored), ...brought].slice(-MAX_PLACES))),
  )

/** A document that is written again lies where it did at first, whatever was done with it before. */
export async function forgetPlace(path: string): Promise<void> {
  if (artifactPlaces()(path) !== path) await rememberPlaces([[path, path]])
}

const entriesOf = (stored: string | null) =>
  Object.entries(parseRecord(stored) ?? {}).filter(
    (place): place is [string, string] => typeof place[1] === 'string',
  )
