import type { Failure, OperationResult, Subscribe } from '../result'

/** What lies at a path itself: a link to a folder is a link. */
export const FileTypeCode = { unknown: 0, file: 1, directory: 2, symbolicLink: 64 } as const
export type FileTypeCode = (typeof FileTypeCode)[keyof typeof FileTypeCode]

export interface FileStat {
  type: FileTypeCode
  /** In bytes. */
  size: number
  /** Milliseconds since 1970. */
  ctime: number
  mtime: number
}

export interface FileChangedEvent {
  path: string
  type: 'add' | 'change' | 'delete'
  /** As the system calls it. */
  event: 'rename' | 'change'
}

type Failed = Pick<Failure, 'error'>

/** Files and folders of the user as they lie on the disk, byte by byte. Paths are complete. */
export interface FsBridgeApi {
  stat(path: string): Promise<FileStat | Failed>
  exists(path: string): Promise<{ exists: boolean } | Failed>
  readFile(path: string): Promise<{ data: Uint8Array } | Failed>
  writeFile(path: string, bytes: Uint8Array): Promise<OperationResult>
  readDir(path: string): Promise<{ entries: [name: string, type: FileTypeCode][] } | Failed>
  createDir(path: string): Promise<OperationResult>
  /** A folder that isn't empty goes only with `recursive`. */
  delete(path: string, recursive: boolean): Promise<OperationResult>
  /** Never replaces anything. */
  rename(from: string, to: string): Promise<OperationResult>
  /** A file, or a folder with all that is in it. Replaces files of the same name, unless the copy is to be new. */
  copy(from: string, to: string, isNew?: boolean): Promise<OperationResult>
  /** Changes anywhere below the folder are told to this window, until it closes. */
  watchDir(folder: string): Promise<OperationResult>
  unwatchDir(folder: string): Promise<OperationResult>
  onFileChanged: Subscribe<[FileChangedEvent]>
}
