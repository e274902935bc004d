import type { Failure, OperationResult } from '../result'

/** What lies at a path itself: a link to a folder is a link. */
export const FileTypeCode = { unknown: 0, file: 1, directory: 2, symbolicLink: 64 } as const
export type FileTypeCode = (typeof FileTypeCode)[keyof typeof FileTypeCode]

type Failed = Pick<Failure, 'error'>

/** Files and folders of the user as they lie on the disk, byte by byte. Paths are complete. */
export interface FsBridgeApi {
  stat(path: string): Promise<{ type: FileTypeCode; size: number } | Failed>
  exists(path: string): Promise<{ exists: boolean } | Failed>
  readFile(path: string): Promise<{ data: Uint8Array } | Failed>
  createDir(path: string): Promise<OperationResult>
  /** Never replaces anything. */
  rename(from: string, to: string): Promise<OperationResult>
  /** A file, or a folder with all that is in it. Replaces files of the same name, unless the copy is to be new. */
  copy(from: string, to: string, isNew?: boolean): Promise<OperationResult>
}
