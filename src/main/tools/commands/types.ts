import type { RunOptions as ProcessOptions } from '../../base/processes/childProcess'
import type { EarlierCall, ConsentRequest, Permissions } from '../registry/types'
import type { Confinement } from './sandbox/landlock'

/** A line for the user's shell, or a program that is started without one. */
export type Command = string | ProgramCall

export interface ProgramCall {
  program: string
  args: string[]
  /** The text that the program runs, for those who judge the call. */
  code?: string
}

/** Where a command runs, and what it may touch. */
export interface CommandPlace {
  folder: string
  workspace: string
  /** Folders that the user allowed beside the workspace. */
  allowedPaths?: readonly string[]
  permissions?: Permissions
  /** For finished files, wherever it lies. */
  outputDir?: string
  /** Calls of the task that ran before: what they have made is its own. */
  earlierCalls?: readonly EarlierCall[]
  /** Whether all that lies in these folders can be brought back. Without it nothing can. */
  keeps?: (folders: string[]) => Promise<boolean>
}

/** How a command runs, and how long. */
export interface RunOptions extends Pick<
  ProcessOptions,
  'env' | 'keepsInputOpen' | 'timeoutMs' | 'signal' | 'maxOutput' | 'onOutput'
> {
  /** The folder for finished files, which the command finds as QUORVEL_OUTPUT_DIR. */
  outputDir?: string
  /** Returns its address once the command turns out to be a server: then nobody waits any longer. */
  untilServing?: (pid: number) => Promise<string>
}

export interface RunInFolder extends RunOptions {
  folder: string
  /** Without it, nothing limits what the command may do. */
  confinement?: Confinement
}

/** Asks the user whether a command may run that can't be taken back. */
export type AskConsent = (request: ConsentRequest) => Promise<boolean>
