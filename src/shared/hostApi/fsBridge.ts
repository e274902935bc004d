import type { Failure, OperationResult, Subscribe } from '../result'

/** The type of a directory entry. Links aren't followed: a link to a folder is a link. */
export const FileTypeCode = { unknown: 0, file: 1, directory: 2, symbolicLink: 64 } as const
export type FileTypeCode = (typeof FileTypeCode)[keyof typeof FileTypeCode]

interface FileStat {
  type: FileTypeCode
  /** In bytes. */
  size: number
  /** Milliseconds since 1970. */
  ctime: number
  mtime: number
}

interface FileChangedEvent {
  path: string
  type: 'add' | 'change' | 'delete'
  /** The operating system's name of the event. */
  event: 'rename' | 'change'
}

type Failed = Pick<Failure, 'error'>

/** File operations on absolute paths, with file contents as bytes. */
export interface FsBridgeApi {
  stat(path: string): Promise<FileStat | Failed>
  exists(path: string): Promise<{ exists: boolean } | Failed>
  readFile(path: string): Promise<{ data: Uint8Array } | Failed>
  writeFile(path: string, bytes: Uint8Array): Promise<OperationResult>
  readDir(path: string): Promise<{ entries: [name: string, type: FileTypeCode][] } | Failed>
  createDir(path: string): Promise<OperationResult>
  /** Deletes a file or folder. A folder that isn't empty needs `recursive`. */
  delete(path: string, recursive: boolean): Promise<OperationResult>
  /** Fails when the target exists. */
  rename(from: string, to: string): Promise<OperationResult>
  /** Copies a file, or a folder with its content. Replaces existing files of the same name, unless `isNew` is set. */
  copy(from: string, to: string, isNew?: boolean): Promise<OperationResult>
  /** Reports changes below the folder to this window until it closes. */
  watchDir(folder: string): Promise<OperationResult>
  unwatchDir(folder: string): Promise<OperationResult>
  onFileChanged: Subscribe<[FileChangedEvent]>
}
