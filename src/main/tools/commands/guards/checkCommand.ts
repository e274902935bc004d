/*
 * Decides whether a command is refused before it runs. One check needs only the text of the
 * arguments, the other also the folder where the command would run and the workspace. Both return
 * the first refusal as a finished result for the model, or undefined if nothing speaks against the
 * command.
 */
import { isFolder } from '../../../base/files/fileEntry'
import { detectPlaceholderArg } from '../../files/placeholderArg'
import type { ShellExecResult } from '../commandShell'
import type { RunFolder } from '../runFolder'
import { scaffolderHint } from '../scaffolders'
import { checkAppSelfCommand } from './appSelfCommand'
import { checkDangerousSql } from './dangerousSql'
import { classifyDestructiveCommand } from './deletions'
import { checkEntryOverwrite } from './entryOverwrite'
import { checkFolders } from './folders'
import { checkWorkspaceWrites } from './workspaceWrites'

/** Commands that never run, whatever the folder. */
const HARD_BLOCK_RULES: { shape: RegExp; message: string }[] = [
  { shape: /^\s*rm\s+-rf\s+\/\s*$/, message: '禁止删除根目录 /' },
  { shape: /^\s*rm\s+-rf\s+(?:~|\$HOME)\s*$/, message: '禁止删除用户主目录 ~' },
  { shape: /:\s*\(\s*\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;\s*:/, message: '禁止 Fork 炸弹' },
  { shape: /^\s*dd\s+if=/, message: '禁止 dd 命令' },
]

/** Refuses a call whose arguments can't be meant, or whose command never runs. */
export function checkArguments(command: string, cwd: string | undefined): ShellExecResult | undefined {
  const label = detectPlaceholderArg(command)
  if (label)
    return placeholder(
      `command ${label}`,
      '你只是写了个符号，并没有给出真实命令。请重新输出**可实际执行的完整命令**（例如 "node --check src/main/foo.js"），不要在 command/cwd 里放 "..."、"TODO"、"待补充" 之类的占位符。',
    )
  // These rules compare the raw text. The `rm` shapes have to match the whole command, so `rm -rf
  // /tmp/x` passes here and is left to the classification of deletions.
  const hardRule = HARD_BLOCK_RULES.find(({ shape }) => shape.test(command))
  if (hardRule) return { success: false, error: blocked(hardRule.message) }
  const hint = scaffolderHint(command)
  if (hint) {
    const error = `命令被安全策略拦截：检测到交互式脚手架命令（方向键 TUI），直接执行会挂起超时。${hint}`
    return { success: false, error }
  }
  // The folder comes last, so a placeholder in the command is reported before one in `cwd`.
  const folderLabel = detectPlaceholderArg(cwd)
  return folderLabel
    ? placeholder(
        `cwd ${folderLabel}`,
        '请给出真实的绝对目录路径（如 "/Users/xxx/project"），或直接省略 cwd 参数（默认使用当前工作目录）。',
      )
    : undefined
}

/** Refuses a command that would do harm in the folder where it runs. */
export function checkCommand(
  command: string,
  { folder, workspace, refused }: RunFolder,
  allowedPaths: readonly string[] | undefined,
): ShellExecResult | undefined {
  // Passes on an empty value as it is, so that the chain of `||` below goes on to the next check.
  const refusal = (error: string | undefined) => error && { success: false, error, cwd: folder }
  const deletion = classifyDestructiveCommand(command, folder)
  // `refused` is the folder that was asked for but lies outside of the workspace. A deletion must
  // not move to another folder, where the same relative name could be another file. So even a
  // deletion that counts as `safe` is refused if it has targets.
  if (refused && (deletion.kind !== 'safe' || deletion.targets.length > 0)) {
    const error = `命令被安全策略拦截：工作目录 ${refused} 超出工作区范围（${workspace}），删除命令不会改到工作区内执行。请把 cwd 设为工作区内的目录。`
    return { success: false, error, cwd: folder }
  }
  // The order decides which message the model reads: a folder outside of the workspace is reported
  // as such before anyone looks whether it exists. A deletion of kind `confirm` isn't refused
  // here. Only `block` is, so the caller still has to deal with the consent.
  return (
    refusal(checkFolders(command, folder, workspace, allowedPaths)) ||
    refusal(checkWorkspaceWrites(command, folder, workspace, allowedPaths)) ||
    checkExists(folder) ||
    refusal(blocked(deletion.kind === 'block' ? deletion.reason : undefined)) ||
    refusal(blocked(checkAppSelfCommand(command, folder))) ||
    refusal(blocked(checkEntryOverwrite(command, folder, workspace))) ||
    refusal(blocked(checkDangerousSql(command), '（高危 SQL）')) ||
    undefined
  )
}

function placeholder(what: string, advice: string): ShellExecResult {
  return { success: false, placeholderArg: true, error: `🛑 参数是占位符，拒绝执行：${what}。\n${advice}` }
}

/**
 * Without a reason the result stays undefined, so a check that found nothing doesn't turn into a
 * refusal.
 */
function blocked<Reason extends string | undefined>(reason: Reason, kind = ''): Reason | string {
  return reason && `命令被安全策略拦截${kind}: ${reason}`
}

function checkExists(folder: string): ShellExecResult | undefined {
  // `stderr` repeats the error with advice, so that the model can create the folder or correct the
  // path.
  if (isFolder(folder)) return undefined
  return {
    success: false,
    error: `工作目录不存在: ${folder}`,
    stderr: `目录 "${folder}" 不存在，无法执行命令。请先创建目录（mkdir -p）或使用 file-list 确认正确路径后再执行。`,
    cwd: folder,
  }
}
