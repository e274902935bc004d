import type { OperationResult } from '../result'

interface OpenedFile {
  path: string
  name: string
  content: string
  /** The file isn't valid UTF-8: show the text read-only, because saving it would destroy the file. */
  undecodable?: true
}

export interface FileApi {
  open(): Promise<OpenedFile | null>
  save(path: string, content: string): Promise<OperationResult>
  saveAs(content: string, name?: string): Promise<{ path: string; name: string; version: string } | null>
  /** Removes all recent files of the signed-in user. */
  clearRecent(): Promise<void>
}
