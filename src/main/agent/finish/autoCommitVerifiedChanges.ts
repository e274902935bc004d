import { existsSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { messageOf } from '../../../shared/result'
import { maskSecrets } from '../../base/program/maskSecrets'
import { runGit } from '../../workspace/runGit'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'

/** Commits what the task has changed once its checks have passed. What the user has staged stays as it is; nothing is pushed. */
export async function autoCommitVerifiedChanges(
  state: AgentState,
  stream: StreamingManager,
  moved: { from: string; to: string }[],
): Promise<void> {
  const { workspacePath, overallStatus, verifiedDone, category, goal } = state
  const isVerified = overallStatus === 'deploy-ready' || overallStatus === 'deployed' || verifiedDone
  // Documents are never checked, though the work on them counts as done.
  if (!isVerified || category === 'doc-gen' || !existsSync(join(workspacePath, '.git'))) return
  try {
    const changed = state.toolExecutions.flatMap(({ success, changedFiles = [] }) =>
      success ? changedFiles : [],
    )
    const targets = changed.map((path) => moved.find(({ from }) => from === path)?.to ?? path)
    const files = await committable(workspacePath, [...changed, ...targets])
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

/** What git doesn't know yet is only announced to it: a commit that fails leaves nothing staged. */
async function commit(workspace: string, message: string, files: string[]): Promise<void> {
  const known = new Set((await git(workspace, 'ls-files', '-z', '--', ...files)).split('\0'))
  const added = files.filter((path) => !known.has(path) && existsSync(join(workspace, path)))
  if (added.length > 0) await git(workspace, 'add', '--intent-to-add', '--', ...added)
  try {
    await git(workspace, 'commit', '-m', message, '--', ...files)
  } catch (error) {
    if (added.length > 0) await git(workspace, 'reset', '-q', '--', ...added)
    throw error
  }
}

/** Those that git sees as changed: no ignored ones, and none that came and went. */
async function committable(workspace: string, paths: string[]): Promise<string[]> {
  const inside = [...new Set(paths.map((path) => relative(workspace, path).replaceAll('\\', '/')))].filter(
    (path) => path && !path.startsWith('..') && !isAbsolute(path),
  )
  if (inside.length === 0) return []
  const status = await git(
    workspace,
    'status',
    '--porcelain',
    '-z',
    '--no-renames',
    '--untracked-files=all',
    '--',
    ...inside,
  )
  const seen = new Set(status.split('\0').map((line) => line.slice(3)))
  return inside.filter((path) => seen.has(path))
}

const git = (folder: string, ...args: string[]) => runGit(args, { folder, timeoutMs: 15_000 })
