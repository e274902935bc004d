import { isInFolder } from './isInFolder'
import { parseRecord } from './record'

/** The key of the setting that stores which folders the user trusts, as a JSON object of paths and decisions. */
export const TRUSTED_FOLDERS = 'quorvel_trusted_folders'

interface TrustDecision {
  folder: string
  isTrusted: boolean
}

export const trustDecisions = (stored: string | null | undefined): TrustDecision[] =>
  Object.entries(parseRecord(stored) ?? {}).map(([folder, decided]) => ({
    folder,
    isTrusted: decided === true,
  }))

/** Returns the decision for the folder itself, or else for its nearest parent folder. */
export const nearestDecision = (
  folder: string,
  decisions: readonly TrustDecision[],
): TrustDecision | undefined =>
  decisions
    .filter((decision) => isInFolder(folder, decision.folder))
    .toSorted((one, other) => other.folder.length - one.folder.length)[0]
