import type { CommandOutcome } from '../commandOutcome'
import { findBlockedPath } from './findBlockedPath'
import type { Confinement } from './landlock'
import { secretFolderOf } from './places'

/** Adds a note to the outcome of a command if the sandbox is the reason for its failure. */
export function withSandboxNote(
  outcome: CommandOutcome,
  confinement: Confinement,
  folder: string,
): CommandOutcome {
  if (outcome.kind !== 'exited') return outcome
  const { exitCode, stdout, stderr } = outcome
  // The standard output of a successful command isn't searched, because it could contain such messages as part of a
  // file.
  const output = exitCode === 0 ? stderr : `${stderr}\n${stdout}`
  const blocked = findBlockedPath(output, confinement, [folder, outcome.folder ?? folder])
  const note = blocked ? blockedText(blocked) : noPrivileges.test(output) && privilegesText
  return note ? { ...outcome, stderr: `${stderr.trimEnd()}\n\n${note}`.trimStart(), blocked } : outcome
}

function blockedText(path: string): string {
  const use = secretFolderOf(path) ? '使用' : '修改'
  return `🔒 这不是命令本身的错误：沙箱不允许命令${use}任务文件夹以外的 ${path}。`
}

/** Messages of `sudo` in the sandbox, where programs can't get more permissions. */
const noPrivileges = /no new privileges|must be owned by uid 0 and have the setuid bit set/i
const privilegesText =
  '🔒 沙箱里不能用 sudo 取得管理员权限。请用户在终端里自己运行这条命令，或者在 设置 → 系统设置 里关闭沙箱后重试。'
