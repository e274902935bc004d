import { isFolder } from '../../../base/files/fileEntry'
import type { ConsentRequest } from '../../registry/types'
import { scaffolderHint } from '../launch/scaffolders'
import { readCommands } from '../reading/readCommands'
import { scriptReader } from '../reading/scriptFiles'
import { findNeededAccess } from '../sandbox/findNeededAccess'
import type { Refused } from '../commandOutcome'
import type { Command, CommandPlace } from '../types'
import { checkAppSelfCommand } from './checkAppSelfCommand'
import { checkDangerousSql } from './checkDangerousSql'
import { checkEntryOverwrite } from './checkEntryOverwrite'
import { checkFolders } from './checkFolders'
import { checkWorkspaceWrites } from './checkWorkspaceWrites'
import { findClosedPath } from './findClosedPath'
import { findLoss } from './findLoss'

type Question = Pick<ConsentRequest, 'reason' | 'deletes' | 'permits' | 'isUndoable' | 'losesNothing'>

export type Judgement =
  | { kind: 'allowed' }
  /**
   * The command could delete something that the user needs, or needs access to something else, so the user has to be
   * asked.
   */
  | ({ kind: 'ask' } & Question)
  | Refused

/** Commands that are never allowed, in any folder. */
const HARD_BLOCK_RULES: { shape: RegExp; message: string }[] = [
  { shape: /^\s*rm\s+-rf\s+\/\s*$/, message: '禁止删除根目录 /' },
  { shape: /^\s*rm\s+-rf\s+(?:~|\$HOME)\s*$/, message: '禁止删除用户主目录 ~' },
  { shape: /:\s*\(\s*\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;\s*:/, message: '禁止 Fork 炸弹' },
  { shape: /^\s*dd\s+if=/, message: '禁止 dd 命令' },
]

/** Decides whether a command may run. All commands are checked here. */
export async function judgeCommand(command: Command, place: CommandPlace): Promise<Judgement> {
  const { folder, workspace } = place
  const all = readCommands(command, folder, { readFile: scriptReader(place) })
  // The effects of scripts are only shown to the user, because the model can only correct its own command line.
  const own = all.filter(({ isInScript }) => !isInScript)
  const error = typeof command === 'string' && (checkHardRules(command) ?? checkScaffolder(command))
  if (error) return refused(error)
  const outside = checkFolders(own, place) ?? checkWorkspaceWrites(own, place)
  if (outside) return outside
  const closed = findClosedPath(own, { text: typeof command === 'string' ? '' : command.code, folder })
  if (closed) return refused(`命令被安全策略拦截：只有用户自己能打开 ${closed}`)
  if (!isFolder(folder)) return missingFolder(folder)
  const found = await findLoss(all, place)
  const loss = found?.kind === 'confirm' ? found : undefined
  const harm =
    blocked(found?.kind === 'block' ? found.reason : undefined) ??
    blocked(checkAppSelfCommand(own, folder)) ??
    blocked(checkEntryOverwrite(own, workspace)) ??
    blocked(checkDangerousSql(own), '（高危 SQL）')
  if (harm) return refused(harm)
  const needs = await findNeededAccess(all, place)
  if (!needs) return loss ? { ...loss, kind: 'ask' } : { kind: 'allowed' }
  if (!loss) return { ...needs, kind: 'ask', losesNothing: true }
  const changes = [...(loss.permits?.changes ?? []), ...(needs.permits?.changes ?? [])]
  const reason = `${loss.reason}；${needs.reason}`
  return {
    ...loss,
    kind: 'ask',
    reason,
    permits: { ...loss.permits, ...needs.permits, changes },
    isUndoable: false,
  }
}

/**
 * Returns the question to ask the user before the command runs. Returns undefined if it needs no consent or isn't
 * allowed.
 */
export async function consentFor(command: Command, place: CommandPlace): Promise<ConsentRequest | undefined> {
  const judgement = await judgeCommand(command, place)
  return judgement.kind === 'ask' ? consentTo(command, place, judgement) : undefined
}

/** Creates the question to the user, which contains the exact command. */
export function consentTo(command: Command, { folder }: CommandPlace, question: Question): ConsentRequest {
  const subject =
    typeof command === 'string' ? command : (command.code ?? [command.program, ...command.args].join(' '))
  const { reason, deletes, permits, isUndoable, losesNothing } = question
  return { reason, deletes, permits, isUndoable, losesNothing, subject, folder }
}

function checkHardRules(line: string): string | undefined {
  return blocked(HARD_BLOCK_RULES.find(({ shape }) => shape.test(line))?.message)
}

function checkScaffolder(line: string): string | undefined {
  const hint = scaffolderHint(line)
  return hint && `命令被安全策略拦截：检测到交互式脚手架命令（方向键 TUI），直接执行会挂起超时。${hint}`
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
