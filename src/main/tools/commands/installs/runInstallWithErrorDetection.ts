import { launchCommand } from '../launch/launchCommand'
import type { CommandOutcome } from '../commandOutcome'
import type { RunInFolder } from '../types'
import { findInstall, type InstallCommandInfo } from './detectInstallCommand'
import { canUseMirror } from './canUseMirror'

const npmError = 'npm\\s*(?:ERR!|error)\\s+'

/** Errors that a repeated download can't solve. */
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

/** Runs an install with settings for the current network, and stops it as soon as it can't succeed any more. */
export async function runInstallWithErrorDetection(
  command: string,
  install: InstallCommandInfo,
  { folder, ...options }: RunInFolder,
): Promise<CommandOutcome> {
  const project = findInstall(command, folder)?.folders[0] ?? folder
  const registry = install.registry && canUseMirror(project) && `--registry=${install.registry}`
  const fatalError = new AbortController()
  let reason: string | undefined
  const outcome = await launchCommand([command, registry, install.fetchFlags].filter(Boolean).join(' '), {
    ...options,
    folder,
    timeoutMs: options.timeoutMs ?? install.timeout,
    signal: AbortSignal.any([fatalError.signal, ...(options.signal ? [options.signal] : [])]),
    onOutput(text, from) {
      options.onOutput?.(text, from)
      if (reason || from === 'stdout' || INSTALL_NETWORK_ERROR_PATTERN.test(text)) return
      reason = INSTALL_FATAL_PATTERNS.map((pattern) => pattern.exec(text)?.[0]).find(Boolean)
      if (reason) fatalError.abort()
    },
  })
  if (outcome.kind !== 'exited' && outcome.kind !== 'stopped') return outcome
  const { stdout } = outcome
  const stderr = outcome.stderr.trim()
  if (reason) {
    const advice = `⚠️ 安装过程中检测到确定性错误（${reason}），已提前终止以节省时间。请根据以上错误信息修复后重试。`
    return { kind: 'exited', exitCode: 1, stdout, stderr: `${stderr}\n\n${advice}` }
  }
  if (outcome.kind === 'stopped' || outcome.exitCode === 0) return { ...outcome, stderr }
  return { ...outcome, exitCode: 1, stderr: stderr || '命令执行失败' }
}
