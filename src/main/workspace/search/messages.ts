import type { AudienceName } from './audiences'
import type { SearchScope } from './searchScope'

/** A search of all files below a folder, by file name or by content. Globs are matched against relative paths. */
export interface SearchRequest {
  folder: string
  audience: AudienceName
  /** Which hidden files a user's search includes. */
  scope?: SearchScope
  /** Only files that match one of these globs. */
  include?: string[]
  exclude?: string[]
  name?: string
  line?: RegExp
  /** Texts to search in place of the content of files, by relative path. */
  texts?: ReadonlyMap<string, string>
  /** The maximum number of hits to return. All hits are counted, unless `stopsAtLimit` is set. */
  limit: number
  stopsAtLimit?: boolean
  withMarks?: boolean
}

export interface Hit {
  /** Relative to the folder, with "/" as separator. */
  path: string
  /** The line number, if the content was searched. `text` is an excerpt of that line. */
  line?: number
  text?: string
  /** The start of the first match in the line, counted from 0. */
  column?: number
  /** The ranges in `text` that match, if `withMarks` is set. */
  marks?: [start: number, end: number][]
}

/** A folder to search (a path that ends with "/", or an empty text for the root), or some of its files. */
export interface Task {
  folder: string
  files?: string[]
  /** Whether the files were postponed because their long lines are slow to search. */
  isPostponed?: boolean
}

export interface ToWorker {
  search: number
  request: SearchRequest
  tasks: Task[]
}

export interface FromWorker {
  hits: Hit[]
  total: number
  /** Files that were searched only in part. */
  partial: string[]
  /** Files that were skipped because of their size. */
  tooLarge: string[]
  /** Office and PDF files. Only `readDocument` can read their text. */
  documents: string[]
  /** Tasks to hand over to an idle thread. */
  spare?: Task[]
  /** Folders of packages and caches. They are searched last, since the limit may be reached before. */
  deferred?: Task[]
  idle?: boolean
}

/** The indexes in an array of numbers that all threads share. */
export const SHARED = {
  /** The number of idle threads. Busy threads read it and hand over some of their tasks. */
  idleThreads: 0,
  /** The number of a search that must stop. */
  stoppedSearch: 1,
} as const
