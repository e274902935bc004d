import type { ShellWord } from '../reading/words/ShellWord'

/** An effect of a command that remains after it has ended. */
export type Effect = FileEffect | GitEffect | ProcessEffect | LastingEffect

export interface FileEffect {
  /** "change" means that the content stays the same: permissions, owner, times, or another name for the file. */
  kind: 'write' | 'delete' | 'change'
  target: ShellWord
  /** Absolute paths. Contains patterns if the target does, and is empty if the target is only known at runtime. */
  places: string[]
  isRecursive?: boolean
  /** The source paths if files are moved there. */
  movedFrom?: string[]
  /** The target if a link is created there. */
  leadsTo?: string[]
}

/** A change by git to files or commits that can only be determined from the repository. */
export type GitEffect = (CleanedFiles | RestoredFiles | DroppedCommits | ChangedRepository) & {
  folders: readonly string[]
}

/** Deletes untracked files. */
interface CleanedFiles {
  kind: 'clean'
  /** The options and paths that select the files, as passed to `git clean`. */
  chosenBy: string[]
}

/** Restores tracked files to a committed version. */
interface RestoredFiles {
  kind: 'restore'
  /** Empty for the whole repository. */
  paths: string[]
  /** Whether files that were added since the last commit are deleted. */
  dropsAdded: boolean
}

/** Deletes a branch or moves it to another commit. */
interface DroppedCommits {
  kind: 'commits'
  branch: string
  to?: string
}

/** Changes which files are tracked, or switches the branch. Later commands depend on that. */
type ChangedRepository = { kind: 'track' } | { kind: 'switch'; branch: string }

/** Ends processes, given by id, name, part of their command line, or port. */
export interface ProcessEffect {
  kind: 'process'
  by: 'id' | 'name' | 'line' | 'port' | 'unknown'
  text: string
}

/** Another effect that can't be undone with a backup of files, by what it changes. */
export interface LastingEffect {
  kind: LastingKind
}

export type LastingKind =
  | 'database'
  | 'container'
  | 'remote'
  | 'disk'
  | 'system'
  /** Commits, stashes and branches that exist only in the repository. */
  | 'repository'
  /** Commits and branches in a remote repository. */
  | 'push'
  /** A shell executes text that is only known at runtime. */
  | 'unknown'
