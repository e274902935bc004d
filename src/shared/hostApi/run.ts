export interface RunAnswer {
  success: boolean
  stdout: string
  stderr: string
  /** The exit code, or a text when the command was ended from outside. */
  exitCode: number | string
  /** The folder in which the command ran; absent when it failed. */
  cwd?: string
}

/** Runs command lines that the user has typed or chosen. */
export interface RunApi {
  /**
   * Runs a command until it ends, for at most one minute, or longer for installs. Without a folder it runs in the home
   * folder.
   */
  execute(cwd: string, command: string): Promise<RunAnswer>
  /** Quotes a text as one argument of a command line. Returns null when the user's shell can't represent it. */
  quote(text: string): Promise<string | null>
}
