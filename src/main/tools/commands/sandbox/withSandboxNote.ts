import { dirname } from 'node:path'
import { isSubPath } from '../../../base/files/paths'
import type { CommandOutcome, Exited } from '../commandOutcome'
import { findBlockedPath, isNewBesideClosed } from './findBlockedPath'
import { findMissingLogin } from './findMissingLogin'
import type { CommandConfinement } from './confinementOf'
import type { ConnectionDecision } from '../../registry/types'
import type { Confinement } from './landlock'
import { isSecretFile } from './places'
import { wishTexts } from './wishes'

/** Adds a note to the outcome of a command if the sandbox is the reason for its failure. */
export function withSandboxNote(
  outcome: CommandOutcome,
  confinement: CommandConfinement,
  folder: string,
): CommandOutcome {
  if (outcome.kind !== 'exited') return outcome
  const refused = confinement.refusedHosts
  if (refused?.size) return withNote(outcome, refusalText(refused))
  const { exitCode, stdout, stderr } = outcome
  // The standard output of a successful command isn't searched, because it could contain such messages as part of a
  // file.
  const output = exitCode === 0 || confinement.onlyReads ? stderr : `${stderr}\n${stdout}`
  const blocked =
    findBlockedPath(output, confinement, [folder, outcome.folder ?? folder]) ??
    findMissingLogin(output, confinement)
  if (exitCode === 0 && blocked && isSecretFile(blocked)) return outcome
  const isClosed = blocked !== undefined && confinement.closed.some((place) => isSubPath(place, blocked))
  if (blocked && confinement.onlyReads && !isClosed) return withNote(outcome, lookText)
  const isInside = blocked !== undefined && confinement.writable.some((place) => isSubPath(place, blocked))
  if (isInside && isNewBesideClosed(blocked)) return withNote(outcome, besideText(blocked))
  if (blocked) return { ...withNote(outcome, blockedText(blocked, confinement)), blocked }
  return noPrivileges.test(output) ? withNote(outcome, privilegesText) : outcome
}

function withNote(outcome: Exited, note: string): Exited {
  return { ...outcome, stderr: `${outcome.stderr.trimEnd()}\n\n${note}`.trimStart() }
}

const lookText =
  '🔒 这条命令看起来只是查看，所以沙箱不允许它改写文件。需要改写时，请用直接写明改动的命令（例如 touch、cp、node 脚本）。'

function blockedText(path: string, { closed }: Confinement): string {
  const what = closed.some((folder) => isSubPath(folder, path)) ? '使用' : '修改任务文件夹以外的'
  return `🔒 这不是命令本身的错误：沙箱不允许命令${what} ${path}。`
}

function refusalText(wishes: ReadonlyMap<string, ConnectionDecision>): string {
  const asked = '已在对话里问用户，还没有回答。用户允许之后，再次执行这条命令就可以；请在回答里告诉用户。'
  return [...wishes]
    .map(([wish, decision]) => {
      const [, failure] = wishTexts(wish)
      return `🔒 命令没有${failure}：${decision === 'refused' ? '用户没有允许。' : asked}`
    })
    .join('\n')
}

function besideText(path: string): string {
  const folder = dirname(path)
  return `🔒 这不是命令本身的错误：${folder} 里有存放密钥的文件夹，所以沙箱只允许用 mkdir 在里面新建文件夹。请先 mkdir 一个子文件夹，再到其中执行。`
}

/** Messages of `sudo` and of programs from the Snap Store in the sandbox, where programs can't get more permissions. */
const noPrivileges = /no new privileges|must be owned by uid 0 and have the setuid bit set|snap-confine/i
const privilegesText =
  '🔒 沙箱里的程序不能取得管理员权限，所以用不了 sudo 和通过 snap 安装的程序。请用户在终端里自己运行这条命令，或者在 设置 → 系统设置 里关闭沙箱后重试。'
