import {
  summaryOf,
  type CommandOutcome,
  type Exited,
  type Failed,
  type ServerHealth,
  type Stopped,
} from './commandOutcome'

/** The result of a command, as sent to the model. */
export interface ShellExecResult {
  [field: string]: unknown
  success: boolean
  stdout?: string
  stderr?: string
  exitCode?: number
  exitCodeBeforePipe?: number
  /** The folder in which the command was or would have been executed. */
  cwd?: string
  error?: string
  isRefused?: true
  /** A notice that an install isn't needed. */
  output?: string
  note?: string
  url?: string | null
  devServer?: boolean
  devServerStatus?: ServerHealth['status']
  devServerDetail?: string
  alreadyRunning?: boolean
}

export function toShellResult(outcome: CommandOutcome): ShellExecResult {
  switch (outcome.kind) {
    case 'refused':
      return {
        ...{ success: false, isRefused: true, error: outcome.error },
        ...(outcome.advice && { stderr: outcome.advice }),
      }
    case 'skipped':
      return { success: true, output: outcome.notice }
    case 'serving': {
      const { stdout, url, note, health, isReused } = outcome
      return {
        ...{ success: true, stdout, url, ...healthFields(health) },
        ...((url || health) && { devServer: true }),
        ...(note && { note }),
        ...(isReused && { alreadyRunning: true }),
      }
    }
    case 'broken': {
      const { error, stdout, url, health } = outcome
      return { success: false, error, stdout, exitCode: 1, url, devServer: true, ...healthFields(health) }
    }
    default:
      return resultOfEnd(outcome)
  }
}

/**
 * Returns the result of a command that has ended. Fields with few characters come first, because the page truncates
 * long results.
 */
function resultOfEnd(outcome: Failed | Exited | Stopped): ShellExecResult {
  const { success, stdout, stderr, exitCode } = summaryOf(outcome)
  // Some test runners print their report to the standard error.
  const exitCodeBeforePipe = outcome.kind === 'exited' && outcome.exitCodeBeforePipe
  const exitCodes = { exitCode, ...(exitCodeBeforePipe && { exitCodeBeforePipe }) }
  if (success) return { success, ...exitCodes, stdout, ...(stderr && { stderr }) }
  const details = [stderr, questionHint(stdout)].filter(Boolean).join('\n')
  return {
    ...(outcome.kind === 'exited' && outcome.reason && { error: outcome.reason }),
    ...{ success, exitCode, stdout, stderr: details || `命令执行失败（退出码 ${exitCode}）` },
  }
}

function healthFields(health: ServerHealth | undefined) {
  return health && { devServerStatus: health.status, devServerDetail: health.detail }
}

/** Returns a hint if the output ends with a question, which is the case if there is no line break at its end. */
function questionHint(stdout: string): string | undefined {
  return /[?:)\]›>] ?$/.test(stdout)
    ? '命令在等待输入，而这里没有人能回答：请用参数给出答案（如 -y、-m、--template）。'
    : undefined
}
