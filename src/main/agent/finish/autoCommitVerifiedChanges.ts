import { existsSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { messageOf } from '../../../shared/result'
import { maskSecrets } from '../../base/program/maskSecrets'
import { consentFor } from '../../tools/commands/guards/judgeCommand'
import { reachOfUnasked } from '../../tools/consent/reachOfUnasked'
import { getBackupService } from '../../workspace/history/FileBackupService'
import { runGit } from '../../workspace/runGit'
import { mayRunProgramsOf } from '../../workspace/trust/trust'
import { pageTaskId } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { textsBefore } from '../verify/project/textsBefore'

/**
 * Commits the task's changes after its checks have passed. Leaves out files that also contain uncommitted changes of
 * others, doesn't touch staged changes, and never pushes.
 */
export async function autoCommitVerifiedChanges(state: AgentState, stream: StreamingManager): Promise<void> {
  const { workspacePath, verifiedDone, goal } = state
  // Tasks without a checked project, such as those on documents, aren't committed.
  if (!verifiedDone || !existsSync(join(workspacePath, '.git'))) return
  try {
    if (!(await mayRunProgramsOf(workspacePath)) || (await isGitOperationRunning(workspacePath))) return
    const files = await committableFiles(state)
    if (files.length === 0) return
    const place = { folder: workspacePath, workspace: workspacePath }
    const harm =
      (await consentFor('git commit', place))?.reason ?? (await reachOfUnasked('git commit', place))
    if (harm) return stream.emitOperation(`⚠️ 没有自动提交，因为仓库的钩子需要你的同意：${harm}`)
    const message = `auto: ${maskSecrets(goal.replace(/\s+/g, ' ').trim()).slice(0, 80) || 'agent task'}`
    await commit(workspacePath, message, files)
    stream.emitOperation(
      `🔖 验证器闭环：已自动提交 ${files.length} 个文件的改动（${message}）。未执行 push，如需推送请告知。`,
    )
  } catch (error) {
    // Without a git identity the user doesn't commit here, so no warning is needed.
    if (noIdentity.test(messageOf(error))) return
    stream.emitOperation(`⚠️ 自动 Git 提交失败（不影响任务结果）：${messageOf(error)}`)
  }
}

const noIdentity = /tell me who you are|empty ident/i

/** Whether a merge, rebase or similar operation is in progress. A commit would become part of it. */
async function isGitOperationRunning(workspace: string): Promise<boolean> {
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

/** Commits the files. Untracked files are added with --intent-to-add, so that a failed commit leaves nothing staged. */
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

/** Returns the task's changed files, except those that others have changed since the last commit. */
async function committableFiles({ workspacePath, toolExecutions, taskId }: AgentState): Promise<string[]> {
  const textsBeforeTask = new Map<string, string | null | undefined>()
  for (const [path, text] of await textsBefore(toolExecutions, taskId)) {
    const name = relative(workspacePath, path).replaceAll('\\', '/')
    if (name && !name.startsWith('..') && !isAbsolute(name)) textsBeforeTask.set(name, text)
  }
  if (textsBeforeTask.size === 0) return []
  const options = ['--porcelain', '-z', '--no-renames', '--untracked-files=all']
  const status = await git(workspacePath, ['status', ...options], textsBeforeTask.keys())
  const files: string[] = []
  for (const line of status.split('\0')) {
    const name = line.slice(3)
    // Skip files with staged changes that differ from the file on disk: a commit would overwrite the staged version.
    if (!textsBeforeTask.has(name) || /^[^ ?][^ ]/.test(line)) continue
    const text = textsBeforeTask.get(name)
    if (text === undefined || !isSameText(text, await committedText(workspacePath, name))) continue
    if (await getBackupService().hasChangesOfOthers(join(workspacePath, name), pageTaskId(taskId))) continue
    files.push(name)
  }
  return files
}

/** Returns null if the last commit doesn't contain the file. */
const committedText = (workspace: string, name: string): Promise<string | null> =>
  git(workspace, ['cat-file', 'blob', `HEAD:./${name}`]).catch(() => null)

/** Compares texts without line ending differences, which git may convert. */
function isSameText(one: string | null, other: string | null): boolean {
  const plain = (text: string | null) => text?.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n')
  return plain(one) === plain(other)
}

const git = (folder: string, args: string[], paths?: Iterable<string>) =>
  runGit(args, { folder, paths, timeoutMs: 15_000, isChange: true, isUnasked: true })
