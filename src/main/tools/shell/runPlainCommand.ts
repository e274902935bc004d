import {
  cleanTerminalOutput,
  commandEnvironment,
  runInShell,
  stopText,
  type ShellExecResult,
} from './commandShell'

interface PlainRun {
  cwd: string
  /** None when left out. */
  timeout?: number
  outputDir: string
  signal?: AbortSignal
  /** Told of the command's process group, in which something may still run. */
  onEnd(group: number | undefined): Promise<void>
}

const longestOutput = 5_242_880

/** Runs a command to its end, or until its time is up or the user has had enough of it. */
export async function runPlainCommand(command: string, run: PlainRun): Promise<ShellExecResult> {
  const { cwd, timeout, outputDir, signal, onEnd } = run
  const result = await runInShell(command, {
    cwd,
    timeoutMs: timeout,
    signal,
    env: commandEnvironment(outputDir),
    maxOutput: longestOutput,
  })
  const stdout = cleanTerminalOutput(result.stdout)
  if (result.ended === 'exit') await onEnd(result.pid)
  if (result.ended === 'exit' && result.exitCode === 0) return { success: true, stdout, exitCode: 0, cwd }
  const stopped = stopText(result.ended, command, timeout)
  const stderr = cleanTerminalOutput(result.stderr)
  return {
    success: false,
    stdout,
    stderr:
      [stderr, stopped, questionHint(stdout)].filter(Boolean).join('\n') ||
      `命令执行失败（退出码 ${result.exitCode}）`,
    exitCode: stopped ? -1 : result.exitCode,
    cwd,
  }
}

/** A question ends without a line break: the answer would follow it. */
function questionHint(stdout: string): string | undefined {
  return /[?:)\]›>] ?$/.test(stdout)
    ? '命令在等待输入，而这里没有人能回答：请用参数给出答案（如 -y、-m、--template）。'
    : undefined
}
