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
  kind: 'added' | 'modified' | 'deleted' | 'moved'
  /** Where a moved file lay before, with the rights and the date that it had there. */
  from?: { path: FilePath; mode: number; modified: number }
  /** What lay there; absent when there was nothing, or when it was moved elsewhere. */
  before?: Kept
  after?: Kept
  /** A folder that came or went with other changes, or a file of which only the date is new. */
  isSide?: true
}

/** A copy lasts until the store drops its snapshot. */
export type Kept = KeptFile | KeptFolder | { link: FilePath }

interface KeptFolder {
  isFolder: true
  mode: number
}

interface KeptFile {
  /** The name of its copy. Absent where none could be kept: then a change can't be undone. */
  copy?: string
  /** The file's access rights. */
  mode: number
  size: number
  modified: number
  changed: number
  inode: number
  /** The file was being written while it was copied. */
  isUncertain?: true
}
