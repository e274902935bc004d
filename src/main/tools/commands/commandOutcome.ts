/** How a command went. Outputs come without colours. */
export type CommandOutcome = Refused | Skipped | Failed | Exited | Stopped | Serving | Broken

/** It has not run. */
export interface Refused {
  kind: 'refused'
  by: 'guard' | 'user'
  error: string
  /** What to do in place of it. */
  advice?: string
  /** The path outside the task's folders that it was to use. */
  outside?: string
}

/** It has not run, since there was nothing for it to do. */
export interface Skipped {
  kind: 'skipped'
  notice: string
}

/** It could not be started. */
export interface Failed {
  kind: 'failed'
  reason: string
}

export interface Exited {
  kind: 'exited'
  /** -1 when a signal ended it. */
  exitCode: number
  stdout: string
  stderr: string
  /** Its process group, in which something may still run. */
  group?: number
  /** Where its shell was at the end; nothing when the shell didn't tell. */
  folder?: string
  /** Why a server has ended, as far as it tells. */
  reason?: string
  /** The place outside the task's folders from which the sandbox has kept it. */
  blocked?: string
}

/** It was ended from outside, with all that it had started. */
export interface Stopped {
  kind: 'stopped'
  by: 'timeout' | 'abort' | 'output'
  reason: string
  stdout: string
  stderr: string
}

/** A server, which goes on running. */
export interface Serving {
  kind: 'serving'
  url: string | null
  stdout: string
  note?: string
  health?: ServerHealth
  /** Another call has started it. */
  isReused?: boolean
}

/** A server that doesn't work, and was ended. */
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
  /** -1 for what has not ended by itself. */
  exitCode: number
  stdout: string
  stderr: string
}

/** For those to whom every command is one that ran to its end. */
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
