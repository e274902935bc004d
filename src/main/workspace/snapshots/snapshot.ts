import type { FilePath } from './bytePaths'

/** The state of some folders at one moment. Plain data: it can be stored, and asked about after a restart. */
export interface Snapshot {
  folders: { folder: string; snapshot: number }[]
  /** Everything is kept but what is too large for that, made again by programs, or a repository's own. */
  isWhole: boolean
  /** For the user: why some changes may not be undone. Empty when all can. */
  problems: string[]
}

export interface Change {
  /** Bytes where the name is no valid text. */
  path: FilePath
  kind: 'added' | 'modified' | 'deleted'
  /** What lay there; absent too when no copy could be kept: then the change can't be undone. */
  before?: Kept
  after?: Kept
}

/** A copy lasts until the store drops its snapshot. */
export type Kept = KeptFile | { link: FilePath }

interface KeptFile {
  copy: string
  /** The file's access rights. */
  mode: number
  /** The file was being written while it was copied. */
  isUncertain?: true
}
