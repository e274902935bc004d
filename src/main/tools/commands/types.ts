import type { ConsentRequest } from '../registry/types'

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
  /** The folder that was wanted, when it may not be used and the workspace serves in its place. */
  refused?: string
}

/** How a command runs, and how long. */
export interface RunOptions {
  timeoutMs?: number
  signal?: AbortSignal
  /** Laid over the program's own environment; undefined takes a variable away. */
  env?: Record<string, string | undefined>
  /** The folder for finished files, which the command finds as QUORVEL_OUTPUT_DIR. */
  outputDir?: string
  /** Bytes kept of the output and of the errors each; one more ends the command. */
  maxOutput?: number
  /** Gets what is printed as it comes, colours and all. */
  onOutput?: (text: string, from: 'stdout' | 'stderr') => void
}

export interface RunInFolder extends RunOptions {
  folder: string
}

/** Asks the user whether a command may run that can't be taken back. */
export type AskConsent = (request: ConsentRequest) => Promise<boolean>
