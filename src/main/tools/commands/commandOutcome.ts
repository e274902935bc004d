/** The result of running a command. Outputs contain no colour codes. */
export type CommandOutcome = Refused | Skipped | Failed | Exited | Stopped | Serving | Broken

/** The command was not executed, because it isn't allowed. */
export interface Refused {
  kind: 'refused'
  by: 'guard' | 'user'
  error: string
  /** What to do instead. */
  advice?: string
  /** The path outside of the task's folders because of which the command was refused. */
  outside?: string
}

/** The command was not executed, because it had nothing to do. */
export interface Skipped {
  kind: 'skipped'
  notice: string
}

/** The command could not be started. */
export interface Failed {
  kind: 'failed'
  reason: string
}

export interface Exited {
  kind: 'exited'
  /** -1 if it was ended by a signal. */
  exitCode: number
  stdout: string
  stderr: string
  /** The id of its process group, which can still contain running processes. */
  group?: number
  /** The working directory at the end, if the shell reported it. */
  folder?: string
  /** The exit code of a command that has failed before the last pipe. The shell only returns that of the last command. */
  exitCodeBeforePipe?: number
  /** The reason why a server has ended, if its output contains one. */
  reason?: string
  /** The path outside of the task's folders that the sandbox has blocked. */
  blocked?: string
}

/** The command was stopped together with all its child processes. */
export interface Stopped {
  kind: 'stopped'
  by: 'timeout' | 'abort' | 'output'
  reason: string
  stdout: string
  stderr: string
}

/** The command is a server that keeps running. */
export interface Serving {
  kind: 'serving'
  url: string | null
  stdout: string
  note?: string
  health?: ServerHealth
  /** Whether the server was started by another call. */
  isReused?: boolean
}

/** The command was a server that didn't work and was stopped. */
export interface Broken {
  kind: 'broken'
  error: string
  stdout: string
  url: string | null
  health?: ServerHealth
}

export interface ServerHealth {
  status: 'healthy' | 'compile-error' | 'unreachable'
  detail: string
}

interface Summary {
  success: boolean
  /** -1 if the command didn't end by itself. */
  exitCode: number
  stdout: string
  stderr: string
}

/** Reduces an outcome to the result of an ordinary command, for callers that don't handle servers. */
export function summaryOf(outcome: CommandOutcome): Summary {
  switch (outcome.kind) {
    case 'refused':
      return { success: false, exitCode: -1, stdout: '', stderr: outcome.error }
    case 'skipped':
      return { success: true, exitCode: 0, stdout: outcome.notice, stderr: '' }
    case 'failed':
      return { success: false, exitCode: -1, stdout: '', stderr: outcome.reason }
    case 'exited': {
      const { exitCode, stdout, stderr, reason = '' } = outcome
      return { success: exitCode === 0, exitCode, stdout, stderr: stderr || reason }
    }
    case 'stopped': {
      const { stdout, stderr, reason } = outcome
      return { success: false, exitCode: -1, stdout, stderr: stderr ? `${stderr}\n${reason}` : reason }
    }
    case 'serving':
      return { success: true, exitCode: 0, stdout: outcome.stdout, stderr: '' }
    case 'broken':
      return { success: false, exitCode: 1, stdout: outcome.stdout, stderr: outcome.error }
  }
}
