import type { AudienceName } from './audiences'
import type { UserReach } from './userReach'

/** A search of all files below a folder, by name or by what their lines say. Paths are held against globs. */
export interface SearchRequest {
  folder: string
  audience: AudienceName
  /** Of the user's search. */
  reach?: UserReach
  /** Only files that fit one of these. */
  include?: string[]
  exclude?: string[]
  name?: string
  line?: RegExp
  /** How many hits are handed back. All are counted, unless the search stops there. */
  limit: number
  stopsAtLimit?: boolean
  withMarks?: boolean
}

export interface Hit {
  /** Relative to the folder, with "/" between its parts. */
  path: string
  /** Of a hit in a line; `text` shows a part of it. */
  line?: number
  text?: string
  /** Of its first match, from 0. */
  column?: number
  /** Where the pattern fits in `text`, if that was asked for. */
  marks?: [start: number, end: number][]
}

/** A folder to look through (a path that ends in "/", or the empty text), or some of its files. */
export interface Task {
  folder: string
  files?: string[]
  /** Files that were put off, since their long lines take time. */
  isLate?: boolean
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
  /** Texts that were left out for their size. */
  tooLarge: string[]
  /** Work given away to a thread that has none. */
  spare?: Task[]
  /** Folders of packages and caches. Their turn comes when all others are done, since the limit may be reached by then. */
  last?: Task[]
  idle?: boolean
}

/** What all threads see of the search that runs: places in an array of numbers. */
export const SHARED = {
  /** How many threads wait for work; the busy ones read it and give some of theirs away. */
  waiting: 0,
  /** The search that has found enough. */
  stopped: 1,
} as const
