import type { ShellWord } from '../reading/words/ShellWord'

/** One thing that a command does to what is still there when it has ended. */
export type Effect = FileEffect | GitEffect | ProcessEffect | LastingEffect

export interface FileEffect {
  /** "change" leaves the content as it is: rights, owner, times, or another name for the same file. */
  kind: 'write' | 'delete' | 'change'
  target: ShellWord
  /** Absolute paths, with patterns where the target has them. None when only the running shell knows. */
  places: string[]
  isRecursive?: boolean
  /** From where something is moved there. */
  movedFrom?: string[]
  /** Where a link leads that is made there. */
  leadsTo?: string[]
}

/** What git does to files or commits that only the repository can name. */
export type GitEffect = (CleanedFiles | RestoredFiles | DroppedCommits | ChangedRepository) & {
  folders: readonly string[]
}

/** Deletes files that git doesn't track. */
interface CleanedFiles {
  kind: 'clean'
  /** The options and paths that choose them, as `git clean` takes them. */
  chosenBy: string[]
}

/** Puts tracked files back to what the repository holds. */
interface RestoredFiles {
  kind: 'restore'
  /** All of the repository when there are none. */
  paths: string[]
  /** Files that were added since the last commit are deleted. */
  dropsAdded: boolean
}

/** Deletes a branch, or sets it to another commit. */
interface DroppedCommits {
  kind: 'commits'
  branch: string
  to?: string
}

/** Changes which files are tracked, or the branch that is worked on: later calls mean something else by it. */
type ChangedRepository = { kind: 'track' } | { kind: 'switch'; branch: string }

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
  /** Commits, stashes and names that only the repository holds. */
  | 'repository'
  /** The same of others, or of theirs. */
  | 'push'
  /** A shell runs text that nobody knows before. */
  | 'unknown'
