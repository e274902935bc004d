import { existsSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { messageOf } from '../../../shared/result'
import { maskSecrets } from '../../base/program/maskSecrets'
import { runGit } from '../../workspace/runGit'
import { mayRunProgramsOf } from '../../workspace/trust/trust'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { textsBefore } from '../verify/project/textsBefore'

/**
 * Commits what the task has changed once its checks have passed. Files in which the user had uncommitted changes, and
 * all that is staged, stay as they are; nothing is pushed.
 */
export async function autoCommitVerifiedChanges(state: AgentState, stream: StreamingManager): Promise<void> {
  const { workspacePath, overallStatus, verifiedDone, goal } = state
  const isVerified = overallStatus === 'deploy-ready' || overallStatus === 'deployed' || verifiedDone
  // Documents are never checked, though the work on them counts as done.
  if (!isVerified || !existsSync(join(workspacePath, '.git'))) return
  try {
    if (!(await mayRunProgramsOf(workspacePath)) || (await isInTheMiddle(workspacePath))) return
    const files = await committable(state)
    if (files.length === 0) return
    const message = `auto: ${maskSecrets(goal.replace(/\s+/g, ' ').trim()).slice(0, 80) || 'agent task'}`
    await commit(workspacePath, message, files)
    stream.emitOperation(
      `🔖 验证器闭环：已自动提交 ${files.length} 个文件的改动（${message}）。未执行 push，如需推送请告知。`,
    )
  } catch (error) {
    // Who has never committed has not asked for this.
    if (noIdentity.test(messageOf(error))) return
    stream.emitOperation(`⚠️ 自动 Git 提交失败（不影响任务结果）：${messageOf(error)}`)
  }
}

const noIdentity = /tell me who you are|empty ident/i

/** A commit now would become a part of the merge, rebase or bisection that the user has begun. */
async function isInTheMiddle(workspace: string): Promise<boolean> {
  const folder = (await git(workspace, ['rev-parse', '--absolute-git-dir'])).trim()
  const marks = [
    'MERGE_HEAD',
    'CHERRY_PICK_HEAD',
    'REVERT_HEAD',
    'BISECT_LOG',
    'rebase-merge',
    'rebase-apply',
  ]
  return marks.some((name) => existsSync(join(folder, name)))
}

/** What git doesn't know yet is only announced to it: a commit that fails leaves nothing staged. */
async function commit(workspace: string, message: string, files: string[]): Promise<void> {
  const known = new Set((await git(workspace, ['ls-files', '-z'], files)).split('\0'))
  const added = files.filter((path) => !known.has(path) && existsSync(join(workspace, path)))
  if (added.length > 0) await git(workspace, ['add', '--intent-to-add'], added)
  try {
    await git(workspace, ['commit', '-m', message], files)
  } catch (error) {
    if (added.length > 0) await git(workspace, ['reset', '-q'], added)
    throw error
  }
}

/** The task's files that git sees as changed, but for those that held something uncommitted before. */
async function committable({ workspacePath, toolExecutions, taskId }: AgentState): Promise<string[]> {
  const before = new Map<string, string | null | undefined>()
  for (const [path, text] of await textsBefore(toolExecutions, taskId)) {
    const name = relative(workspacePath, path).replaceAll('\\', '/')
    if (name && !name.startsWith('..') && !isAbsolute(name)) before.set(name, text)
  }
  if (before.size === 0) return []
  const options = ['--porcelain', '-z', '--no-renames', '--untracked-files=all']
  const status = await git(workspacePath, ['status', ...options], before.keys())
  const files: string[] = []
  for (const line of status.split('\0')) {
    const name = line.slice(3)
    // What is staged and has changed again since would be lost.
    if (!before.has(name) || /^[^ ?][^ ]/.test(line)) continue
    const text = before.get(name)
    if (text !== undefined && isSameText(text, await committedText(workspacePath, name))) files.push(name)
  }
  return files
}

/** Null where the last commit has no such file. */
const committedText = (workspace: string, name: string): Promise<string | null> =>
  git(workspace, ['cat-file', 'blob', `HEAD:./${name}`]).catch(() => null)

/** Git may keep other line ends than the disk. */
function isSameText(one: string | null, other: string | null): boolean {
  const plain = (text: string | null) => text?.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n')
  return plain(one) === plain(other)
}

const git = (folder: string, args: string[], paths?: Iterable<string>) =>
  runGit(args, { folder, paths, timeoutMs: 15_000, isChange: true })
