export interface RunAnswer {
  success: boolean
  stdout: string
  stderr: string
  /** A text where the command did not end by itself. */
  exitCode: number | string
  /** Where it ran; absent when it failed. */
  cwd?: string
}

/** Command lines that the user typed or chose. */
export interface RunApi {
  /** Runs one to its end, for a minute at most, or longer where something is installed. Without a folder it runs at home. */
  execute(cwd: string, command: string): Promise<RunAnswer>
  /** A text as one word of a command line, here and in terminals; null when the user's shell can't take it as one. */
  quote(text: string): Promise<string | null>
}
