import {
  cleanTerminalOutput,
  commandEnvironment,
  runInShell,
  stopText,
  type ShellExecResult,
} from './commandShell'
import type { LeftBehind } from './devServers/LeftBehind'
import { ServerWatch } from './devServers/ServerWatch'
import { readTokens } from './reading/shellTokens'

interface PlainRun {
  cwd: string
  /** None when left out. */
  timeout?: number
  outputDir: string
  signal?: AbortSignal
  leftBehind: LeftBehind
}

const longestOutput = 5_242_880

/** Runs a command to its end, until its time is up or the user has had enough of it, or until it is a server. */
export async function runPlainCommand(command: string, run: PlainRun): Promise<ShellExecResult> {
  const { cwd, timeout, outputDir, signal, leftBehind } = run
  const call = `${cwd}\n${command}`
  await leftBehind.endServers(call)
  const watch = new ServerWatch(command)
  const result = await runInShell(command, {
    cwd,
    timeoutMs: timeout,
    signal,
    env: commandEnvironment(outputDir),
    maxOutput: longestOutput,
    onOutput: (text) => watch.read(text),
    untilLeft: (pid) => watch.untilServes(pid),
  }).finally(() => watch.end())
  const { ended, exitCode, pid } = result
  const stdout = cleanTerminalOutput(result.stdout)
  const stderr = cleanTerminalOutput(result.stderr)
  const isLeft = (ended === 'exit' || ended === 'left') && (await leftBehind.add(pid, call))
  if (ended === 'left') return { success: true, stdout: stdout + stderr, cwd, ...serverNote(watch.address) }
  if (ended === 'exit' && exitCode === 0) {
    const address = isLeft && pid !== undefined ? await watch.findBackgroundServer(pid) : undefined
    // The shell's own success says nothing about what it has sent to the background.
    const background = hasBackground(command) && { ...(stderr && { stderr }), ...serverNote(address) }
    return { success: true, stdout, exitCode, cwd, ...background }
  }
  const stopped = stopText(ended, command, timeout)
  return {
    success: false,
    stdout,
    stderr:
      [stderr, stopped, questionHint(stdout)].filter(Boolean).join('\n') ||
      `命令执行失败（退出码 ${exitCode}）`,
    exitCode: stopped ? -1 : exitCode,
    cwd,
  }
}

function hasBackground(command: string): boolean {
  return readTokens(command).some((token) => token.kind === 'operator' && token.text === '&')
}

function serverNote(url: string | undefined): Pick<ShellExecResult, 'url' | 'devServer' | 'note'> {
  if (!url) return {}
  const note = `服务正在后台运行，访问地址: ${url}。再次执行同一条命令会先关闭它。`
  return { url, devServer: true, note }
}

/** A question ends without a line break: the answer would follow it. */
function questionHint(stdout: string): string | undefined {
  return /[?:)\]›>] ?$/.test(stdout)
    ? '命令在等待输入，而这里没有人能回答：请用参数给出答案（如 -y、-m、--template）。'
    : undefined
}
