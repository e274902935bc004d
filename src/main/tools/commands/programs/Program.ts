import type { ShellWord } from '../reading/words/ShellWord'
import type { FileRule } from './FileRule'

/**
 * What is known of a program, so that its calls can be judged before they run. Without further fields, a program only reads
 * the files in its arguments.
 */
export interface Program {
  /** The names of the program and of others that take the same arguments, separated by spaces. */
  names: string
  /** How it runs other commands. */
  runs?: Runs
  /** What a call changes. */
  changes?: Changes
}

interface Runs {
  /** The options that set the working directory. */
  folderOption?: string
  /** The options whose value is executed as a command. */
  commandOption?: string
  /** Returns the commands in the project's own files that a call runs, such as the recipes of a makefile. */
  scripts?(args: readonly ShellWord[], read: ReadProjectFile): string[]
}

interface Changes {
  /** How it uses the files in its arguments. */
  files?: FileRule
}

/** Returns the text of a file in the command's folder, or undefined if it doesn't exist. */
export type ReadProjectFile = (name: string) => string | undefined
