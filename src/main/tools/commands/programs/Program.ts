import type { Sending } from '../../registry/types'
import type { Effect, LastingKind } from '../effects/Effect'
import type { CodeLanguage } from '../reading/code/codeTokens'
import type { ShellCommand } from '../reading/words/ShellCommand'
import type { ShellValue, ShellWord } from '../reading/words/ShellWord'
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
  /** Whether its arguments can be any text, such as a message, which can look like a path or a command. */
  hasTextArguments?: boolean
  /** Calls that only read, so that no backup is needed before. The sandbox holds them to that. */
  onlyReads?: RegExp
  /** Calls that install the packages of a JavaScript project. */
  installs?: RegExp
  /** How it runs other commands. */
  runs?: Runs
  /** What a call changes. */
  changes?: Changes
  /** To whom calls send data. */
  sends?: Sends
  /** What calls need outside of the task's folders. The user is asked before such a call runs. */
  needs?: readonly Need[]
  /** The folders with what it has downloaded. */
  caches?: Cache[]
  /** Calls that clear the user's caches, and need access to them. All others use separate caches. */
  clearsCaches?: RegExp
  /** What it prints. */
  prints?: Prints
}

interface Runs {
  /** How it runs the command in its arguments, as `timeout` does. */
  command?: InnerCommand
  /** The programming language, if it runs code. */
  code?: CodeLanguage
  /** The subcommands that run an installed program, as `npx` does. */
  installed?: string
  /** Whether it runs some installed programs also without a subcommand. */
  runsInstalledDirectly?: boolean
  /** Calls that start a development server. */
  servers?: RegExp
  /** The options that set the working directory. */
  folderOption?: string
  /** Whether `folderOption` sets the folder only if it is the first argument, as in `git -C web log`. */
  isFolderFirst?: boolean
  /** The options whose value is executed as a command. */
  commandOption?: string
  /** Whether its arguments and input contain statements for a database, such as `DROP TABLE`. */
  statements?: boolean
  /** Returns the commands in the arguments. */
  commands?(words: readonly string[]): GivenCommand[]
  /** Returns the commands that others have set to run along with a call. */
  hooks?(args: readonly ShellWord[], read: ReadProjectFile): string[]
  /** Returns the commands in the project's own files that a call runs, such as the recipes of a makefile. */
  scripts?(args: readonly ShellWord[], read: ReadProjectFile): string[]
}

/** A command in the arguments of another program. */
export interface GivenCommand {
  text: string
  /** Whether the form is so unusual that it probably hides the command. */
  isHidden: boolean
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
  /** Calls that change the user's settings, with the changed file in the home folder. */
  settings?: [calls: RegExp, file: string][]
  /** Calls that create a new project and can ask questions. */
  newProjects?: RegExp
  /** Returns all further effects, for a program whose arguments don't name the files that it changes. */
  effects?(call: ShellCommand): Effect[]
  /** Calls that write to a folder, not to a file. */
  makesFolders?: RegExp
  /** Returns the folders that a call creates and later ones can change to. */
  newFolders?(args: readonly ShellWord[]): ShellWord[]
  /**
   * Calls that replace a file, for which the sandbox would need access to the whole folder around it. They may run outside
   * of it if the user has agreed to the change, because they can't do more than their arguments say.
   */
  outside?: RegExp
}

interface Sends {
  /** The services to which calls send files. */
  files?: [calls: RegExp, to: string][]
  /** Returns the hosts in the arguments. By default, all URLs. */
  connects?(call: ShellCommand): Connection
  /** Returns the repositories to which a call sends data. */
  toRepositories?(call: ShellCommand, context: SendingContext): Promise<Sending[]>
}

export interface SendingContext {
  /** The previous commands in the line, which can change the remotes. */
  before: readonly ShellCommand[]
  /** The files whose content the call can send. */
  what: string[]
}

/** The hosts that a program call connects to. */
export interface Connection {
  addresses: string[]
  /** Whether the call sends data in addition to the URL. */
  isSending: boolean
  /** Hosts and URLs in the arguments that the call possibly connects to. */
  possible?: string[]
}

/** Whether an argument is a URL. The inserted content of a file can contain spaces. */
export const isAddress = (text: string): boolean => /^(?:git\+)?(?:https?|wss?|ftps?|sftp):\/\/\S/i.test(text)

/** Shown instead of a host that is only known at runtime. */
export const unknownPlace = '运行时才能确定的地址'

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
  /** Calls that usually only print something. If they could still change files, these are backed up anyway. */
  only?: RegExp
  /** Returns the output of a call, as far as it is known. */
  output?(args: readonly ShellWord[], folders: readonly string[]): ShellValue
  /** Whether it prints settings for a shell, to be run with `eval`. */
  isForShell?: boolean
  /** Calls that print the user's keys and passwords, and the place in the home folder that contains them. */
  secrets?: [calls: RegExp, place: string][]
}

/** Returns the text of a file in the command's folder, or undefined if it doesn't exist. */
export type ReadProjectFile = (name: string) => string | undefined
