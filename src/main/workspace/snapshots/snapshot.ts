import type { FilePath } from './bytePaths'

/** The state of some folders at one time. It is plain data, and can be stored and used after a restart. */
export interface Snapshot {
  folders: { folder: string; snapshot: number }[]
  /** The build results that the command after the snapshot deletes. */
  builds?: KeptBuild[]
  /** Whether everything was kept, apart from large files, generated files and git's own files. */
  isWhole: boolean
  /** Messages for the user about changes that may not be undoable. */
  problems: string[]
}

export interface Change {
  /** Bytes if a name is not valid text. */
  path: FilePath
  kind: 'added' | 'modified' | 'deleted' | 'moved'
  /** The former path of a moved file, with the mode and modification time that it had there. */
  from?: { path: FilePath; mode: number; modified: number }
  /** The former state; undefined if nothing existed there, or if it was moved elsewhere. */
  before?: Kept
  after?: Kept
  /** A folder that has changed along with others, or a file of which only the modification time has changed. */
  isSide?: true
}

/** The recorded state of a path. Its copy exists until the store deletes the snapshot. */
export type Kept = KeptFile | KeptFolder | { link: FilePath }

/** Build results that a command deletes. */
export interface KeptBuild {
  path: string
  /** The name of the copy, which is a folder if the path is one. */
  copy: string
}

interface KeptFolder {
  isFolder: true
  /** The name of a folder with files that were deleted together with it. */
  copy?: string
  /** The size of these files. */
  size?: number
  mode: number
}

interface KeptFile {
  /** The name of the copy. If it is undefined, a change can't be undone. */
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
