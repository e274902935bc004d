/** Bigger files are not looked into. */
export const MAX_FILE_BYTES = 1_000_000

/** A search of all files below a folder, by name or by what their lines say. */
export interface SearchRequest {
  folder: string
  ignoreGlobs: string[]
  /** Only files whose path fits. */
  glob?: string
  name?: string
  line?: { pattern: string; caseSensitive: boolean }
  /** How many hits are handed back; all are counted. */
  limit: number
}

export interface Hit {
  /** Relative to the folder, with "/" between its parts. */
  path: string
  line?: number
  text?: string
}

/** A folder to look through (a path that ends in "/", or the empty text), or some of its files. */
export interface Task {
  folder: string
  files?: string[]
}

export interface ToWorker {
  search: number
  request: SearchRequest
  tasks: Task[]
}

export interface FromWorker {
  hits: Hit[]
  total: number
  /** Work given away to a thread that has none. */
  spare?: Task[]
  idle?: boolean
}
