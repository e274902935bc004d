import type { LastingKind } from '../effects/Effect'
import type { ShellCommand } from '../reading/words/ShellCommand'
import type { ShellWord } from '../reading/words/ShellWord'
import type { FileRule } from './FileRule'

/**
 * What is known of a program, so that its calls can be judged before they run. Patterns are matched against the arguments,
 * separated by spaces.
 */
export interface Program {
  /** The names of the program and of those that take the same arguments, separated by spaces. */
  names: string
  /** Whether its first argument is a subcommand, even if a file has the same name. */
  hasSubcommands?: boolean
  /** How it runs other commands. */
  runs?: Runs
  /** What a call changes. */
  changes?: Changes
  /** The services to which calls send files. */
  sends?: [calls: RegExp, to: string][]
  /** What calls need outside of the task's folders. The user is asked before such a call runs. */
  needs?: Need[]
  /** The folders with what it has downloaded. */
  caches?: Cache[]
  /** What it prints. */
  prints?: Prints
}

interface Runs {
  /** How it runs the command in its arguments, as `timeout` does. */
  command?: InnerCommand
  /** The options that set the working directory. */
  folderOption?: string
  /** The options whose value is executed as a command. */
  commandOption?: string
  /** Returns the commands in the project's own files that a call runs, such as the recipes of a makefile. */
  scripts?(args: readonly ShellWord[], read: ReadProjectFile): string[]
}

/** How a program runs the command in its arguments. */
export interface InnerCommand {
  /** The options that take a value. */
  valued?: string
  /** The option that sets the working directory. */
  folder?: string
  /** The number of arguments before the command, such as the time limit of `timeout`. */
  operands?: number
  /** The subcommands that run a command. */
  calls?: string
  /** The subcommand before which the others can stand, too, as in `docker compose exec`. */
  group?: string
  /** The options with which no command is run. */
  idle?: string
  /** The option that specifies a file with the input. */
  inputFile?: string
  /** The option that specifies the placeholder for the input. */
  placeholder?: string
  /** Whether it runs on another machine or in a container, so that its paths don't belong to this machine. */
  isElsewhere?: boolean
}

interface Changes {
  /**
   * How it uses the files in its arguments. By default, the last of several arguments is probably a file that it writes, and
   * an option such as `-o` names another.
   */
  files?: FileRule
  /** Calls whose effect can't be undone with a backup of files, in the format of `lastingKindOf`. */
  lasting?: Partial<Record<LastingKind, string>>
}

export interface Need {
  /** By default, all calls. */
  calls?: RegExp
  use: 'reads' | 'changes'
  /** What the user reads in the question. */
  what: string
  /** A path in the home folder, or a function that returns absolute paths. */
  places: string | ((call: ShellCommand) => string[] | Promise<string[]>)
  /** Whether it is a service, access to which not every system can prevent. */
  isService?: boolean
}

/** A folder in which a program keeps only data, no programs that the user could run later. */
export interface Cache {
  /** The environment variable that sets the folder. */
  variable: string
  /** The folder in the home folder that is used without the variable. */
  usual: string
  /** The subfolders that contain only data, separated by spaces. */
  parts: string
}

interface Prints {
  /** The subcommands that only print something. */
  only?: RegExp
  /** Whether it prints settings for a shell, to be run with `eval`. */
  isForShell?: boolean
  /** Calls that print the user's keys and passwords, and the place in the home folder that contains them. */
  secrets?: [calls: RegExp, place: string][]
}

/** Returns the text of a file in the command's folder, or undefined if it doesn't exist. */
export type ReadProjectFile = (name: string) => string | undefined
