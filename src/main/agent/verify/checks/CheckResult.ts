import type { CheckRun } from './checkRunner'

export interface CheckResult {
  ok: boolean
  /** The message for the model; empty if there is nothing to report. */
  output: string
  /** The complete output of the tool, if `output` is only a part of it. */
  whole?: string
  /** A note that is shown to the user at the end, for example that a check had no result. Doesn't block the task. */
  note?: string
  /** The check was skipped, or came to no result. */
  isUnchecked?: true
  /** The check was stopped, because it didn't end in its time. */
  hasTimedOut?: true
  /** The check failed because the program that it starts isn't installed. */
  lacksProgram?: boolean
}

export const passed: CheckResult = { ok: true, output: '' }

/** Returns the result for a check that came to none. It doesn't block the task, but the note says why. */
export const unchecked = (note: string, output = `⚠️ ${note}`): CheckResult => ({
  ok: true,
  output,
  note,
  isUnchecked: true,
})

/** Returns the result for a check that didn't finish. */
export function inconclusive(what: string, { kind, output }: CheckRun): CheckResult {
  const reasons: Record<CheckRun['kind'], string> = {
    exited: '没有结论',
    timeout: '超时未结束，已停止',
    output: '输出过多，已停止',
    stopped: '已被用户跳过',
    endless: '会一直运行下去，已停止',
    missing: `无法启动（${firstLine(output)}）`,
    refused: `没有运行（${firstLine(output)}）`,
  }
  const isEndless = kind === 'timeout' || kind === 'endless'
  return { ...unchecked(`${what}${reasons[kind]}，没有验证`), ...(isEndless && { hasTimedOut: true }) }
}

function firstLine(text: string): string {
  return text.split('\n', 1)[0]!.slice(0, 200)
}

/** Whether the shell has found no program with the name in a script. Some test runners exit with the number of failures. */
export const lacksProgram = ({ exitCode, output }: CheckRun): boolean =>
  exitCode === 127 && /not found\s*$/m.test(output)
