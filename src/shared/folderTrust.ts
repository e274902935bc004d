import { isInFolder } from './isInFolder'
import { parseRecord } from './record'

/** The setting that keeps which folders the user trusts: a record of folders and decisions, as JSON. */
export const TRUSTED_FOLDERS = 'quorvel_trusted_folders'

export interface TrustDecision {
  folder: string
  isTrusted: boolean
}

export const trustDecisions = (stored: string | null | undefined): TrustDecision[] =>
  Object.entries(parseRecord(stored) ?? {}).map(([folder, decided]) => ({
    folder,
    isTrusted: decided === true,
  }))

/** The decision for the folder itself, or for the nearest one around it. */
export const nearestDecision = (
  folder: string,
  decisions: readonly TrustDecision[],
): TrustDecision | undefined =>
  decisions
    .filter((decision) => isInFolder(folder, decision.folder))
    .toSorted((one, other) => other.folder.length - one.folder.length)[0]
