import type { RunOptions as ProcessOptions } from '../../base/processes/childProcess'
import type { EarlierCall, ConsentRequest, MayConnect, Permissions } from '../registry/types'
import type { Confinement } from './sandbox/landlock'

/** A command line for the user's shell, or a program that is started without a shell. */
export type Command = string | ProgramCall

export interface ProgramCall {
  program: string
  args: string[]
  /** The code that the program runs, so that the call can be checked. */
  code?: string
}

/** The folder in which a command runs, and what it may access. */
export interface CommandPlace {
  folder: string
  workspace: string
  /** Folders that the user has allowed in addition to the workspace. */
  allowedPaths?: readonly string[]
  permissions?: Permissions
  /** The folder for finished files. It can be anywhere. */
  outputDir?: string
  /** The previous calls of the task. Files that they have created belong to the task. */
  earlierCalls?: readonly EarlierCall[]
  /** Decides whether the command may connect to a host. If undefined, only `permissions` count. */
  mayConnect?: MayConnect
  /**
   * Copies what is at these paths in the folders if possible. Returns for each path the files in it that have no copy,
   * relative to it; an empty text is the path itself. If undefined, there are no copies.
   */
  findUnkept?: (folders: readonly string[], paths: readonly string[]) => Promise<string[][]>
}

/** Options for running a command. */
export interface RunOptions extends Pick<
  ProcessOptions,
  'env' | 'keepsInputOpen' | 'timeoutMs' | 'clock' | 'signal' | 'maxOutput' | 'onOutput'
> {
  /** The folder for finished files, which is passed to the command as QUORVEL_OUTPUT_DIR. */
  outputDir?: string
  /**
   * Resolves to the address once the command turns out to be a server. Then the call returns without waiting for its
   * end.
   */
  untilServing?: (pid: number) => Promise<string>
}

export interface RunInFolder extends RunOptions {
  folder: string
  /** If undefined, the command runs without a sandbox. */
  confinement?: Confinement
}

/** Asks the user for consent before a command that can't be undone. */
export type AskConsent = (request: ConsentRequest) => Promise<boolean>
