import {
  cleanTerminalOutput,
  commandEnvironment,
  runInShell,
  stopText,
  type ShellExecResult,
} from '../commandShell'

const npmError = 'npm\\s*(?:ERR!|error)\\s+'

/** No further attempt mends these. */
const INSTALL_FATAL_PATTERNS = [
  `${npmError}code\\s+E404`,
  `${npmError}code\\s+ERESOLVE`,
  `${npmError}code\\s+EINVALIDTAGNAME`,
  'code\\s+ENOENT',
  'code\\s+EACCES',
  'code\\s+EPERM',
  `${npmError}(?:could not|cannot find|failed to)`,
].map((pattern) => new RegExp(pattern, 'i'))

const INSTALL_NETWORK_ERROR_PATTERN =
  /ETIMEDOUT|ECONNREFUSED|ECONNRESET|EAI_AGAIN|ENETUNREACH|socket hang up|getaddrinfo/i

interface InstallRun {
  cwd: string
  timeout: number
  outputDir: string
  signal?: AbortSignal
}

/** Runs an install and ends it as soon as it can no longer succeed. */
export async function runInstallWithErrorDetection(
  command: string,
  { cwd, timeout, outputDir, signal }: InstallRun,
): Promise<ShellExecResult> {
  const hopeless = new AbortController()
  let reason: string | undefined
  const result = await runInShell(command, {
    cwd,
    timeoutMs: timeout,
    env: commandEnvironment(outputDir),
    signal: AbortSignal.any([hopeless.signal, ...(signal ? [signal] : [])]),
    onOutput(text, from) {
      if (reason || from === 'stdout' || INSTALL_NETWORK_ERROR_PATTERN.test(text)) return
      reason = INSTALL_FATAL_PATTERNS.map((pattern) => pattern.exec(text)?.[0]).find(Boolean)
      if (reason) hopeless.abort()
    },
  })
  const stdout = cleanTerminalOutput(result.stdout)
  const stderr = cleanTerminalOutput(result.stderr).trim()
  if (reason) {
    const advice = `⚠️ 安装过程中检测到确定性错误（${reason}），已提前终止以节省时间。请根据以上错误信息修复后重试。`
    return { success: false, stdout, stderr: `${stderr}\n\n${advice}`, exitCode: 1, cwd }
  }
  if (result.ended === 'exit' && result.exitCode === 0) return { success: true, stdout, exitCode: 0, cwd }
  const stopped = stopText(result.ended, command, timeout)
  return {
    success: false,
    stdout,
    stderr: [stderr, stopped].filter(Boolean).join('\n') || '命令执行失败',
    exitCode: stopped ? -1 : 1,
    cwd,
  }
}
