import { isFolder } from '../../../base/files/fileEntry'
import type { ConsentRequest } from '../../registry/types'
import { scaffolderHint } from '../launch/scaffolders'
import { readCommands } from '../reading/readCommands'
import type { Refused } from '../commandOutcome'
import type { Command, CommandPlace } from '../types'
import { checkAppSelfCommand } from './checkAppSelfCommand'
import { checkDangerousSql } from './checkDangerousSql'
import { classifyDestructiveCommand, type DestructiveVerdict } from './classifyDestructiveCommand'
import { checkEntryOverwrite } from './checkEntryOverwrite'
import { checkFolders } from './checkFolders'
import { checkWorkspaceWrites } from './checkWorkspaceWrites'

export type Judgement =
  | { kind: 'allowed' }
  /** It may destroy what the user still needs, who must be asked first. */
  | { kind: 'ask'; reason: string }
  | Refused

/** Commands that never run, whatever the folder. */
const HARD_BLOCK_RULES: { shape: RegExp; message: string }[] = [
  { shape: /^\s*rm\s+-rf\s+\/\s*$/, message: '禁止删除根目录 /' },
  { shape: /^\s*rm\s+-rf\s+(?:~|\$HOME)\s*$/, message: '禁止删除用户主目录 ~' },
  { shape: /:\s*\(\s*\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;\s*:/, message: '禁止 Fork 炸弹' },
  { shape: /^\s*dd\s+if=/, message: '禁止 dd 命令' },
]

/** Whether a command may run where it is meant to. The one place where this is decided. */
export function judgeCommand(command: Command, place: CommandPlace): Judgement {
  const { folder, workspace } = place
  const commands = readCommands(command, folder)
  const loss = classifyDestructiveCommand(commands, folder)
  const error =
    (typeof command === 'string' && (checkHardRules(command) ?? checkScaffolder(command))) ||
    checkMisplacedDeletion(loss, place) ||
    checkFolders(commands, place) ||
    checkWorkspaceWrites(commands, place)
  if (error) return refused(error)
  if (!isFolder(folder)) return missingFolder(folder)
  const harm =
    blocked(loss.kind === 'block' ? loss.reason : undefined) ??
    blocked(checkAppSelfCommand(commands, folder)) ??
    blocked(checkEntryOverwrite(commands, workspace)) ??
    blocked(checkDangerousSql(commands), '（高危 SQL）')
  if (harm) return refused(harm)
  return loss.kind === 'confirm' ? { kind: 'ask', reason: loss.reason } : { kind: 'allowed' }
}

/** What the user is asked before the command runs; nothing when it may run unasked, or not at all. */
export function consentFor(command: Command, place: CommandPlace): ConsentRequest | undefined {
  const judgement = judgeCommand(command, place)
  return judgement.kind === 'ask' ? { reason: judgement.reason, isDestructive: true } : undefined
}

function checkHardRules(line: string): string | undefined {
  return blocked(HARD_BLOCK_RULES.find(({ shape }) => shape.test(line))?.message)
}

function checkScaffolder(line: string): string | undefined {
  const hint = scaffolderHint(line)
  return hint && `命令被安全策略拦截：检测到交互式脚手架命令（方向键 TUI），直接执行会挂起超时。${hint}`
}

/** What would be deleted in the workspace was meant to go elsewhere. */
function checkMisplacedDeletion(loss: DestructiveVerdict, { workspace, refused }: CommandPlace) {
  if (!refused || (loss.kind === 'safe' && loss.targets.length === 0)) return undefined
  return `命令被安全策略拦截：工作目录 ${refused} 超出工作区范围（${workspace}），删除命令不会改到工作区内执行。请把 cwd 设为工作区内的目录。`
}

function missingFolder(folder: string): Refused {
  const advice = `目录 "${folder}" 不存在，无法执行命令。请先创建目录（mkdir -p）或使用 file-list 确认正确路径后再执行。`
  return { ...refused(`工作目录不存在: ${folder}`), advice }
}

function refused(error: string): Refused {
  return { kind: 'refused', by: 'guard', error }
}

function blocked(reason: string | undefined, kind = ''): string | undefined {
  return reason && `命令被安全策略拦截${kind}: ${reason}`
}
