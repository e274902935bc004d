import type { ShellWord } from '../reading/words/ShellWord'

/** One thing that a command does to what is still there when it has ended. */
export type Effect = FileEffect | ProcessEffect | LastingEffect

export interface FileEffect {
  /** "change" leaves the content as it is: rights, owner, times, or another name for the same file. */
  kind: 'write' | 'delete' | 'change'
  target: ShellWord
  /** Absolute paths, with patterns where the target has them. None when only the running shell knows. */
  places: string[]
  isRecursive?: boolean
  /** Where a link leads that is made there. */
  leadsTo?: string[]
}

/** Ends processes: those with a number, a name, a part of their command line, or on a port. */
export interface ProcessEffect {
  kind: 'process'
  by: 'id' | 'name' | 'line' | 'port' | 'unknown'
  text: string
}

/** What else no copy of files brings back, by what it touches. */
export interface LastingEffect {
  kind: LastingKind
}

export type LastingKind =
  | 'database'
  | 'container'
  | 'remote'
  | 'disk'
  | 'system'
  | 'settings'
  /** Changes that were never committed. */
  | 'worktree'
  /** Commits, stashes and names that only the repository holds. */
  | 'repository'
  /** The same of others, or of theirs. */
  | 'push'
  /** A shell runs text that nobody knows before. */
  | 'unknown'
