import { existsSync } from 'node:fs'
import { isAbsolute, join, relative } from 'node:path'
import { messageOf } from '../../../shared/result'
import { realPathOf } from '../../base/files/paths'
import { maskSecrets } from '../../base/program/maskSecrets'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { TASK_COMPLETE_TOOL } from '../../tools/registry/toolNames'
import { consentFor } from '../../tools/commands/guards/judgeCommand'
import { reachOfUnasked } from '../../tools/consent/reachOfUnasked'
import { getBackupService } from '../../workspace/history/FileBackupService'
import { runGit } from '../../workspace/runGit'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { type TouchedFile, touchedFiles } from '../outcome/changesOf'
import { isCommittedByProgram } from '../outcome/isCommittedByProgram'

/**
 * Commits the task's changes after its checks have passed: all of them or none, so that a fresh checkout works. Doesn't
 * touch staged changes, and never pushes.
 */
export async function autoCommitVerifiedChanges(state: AgentState, stream: StreamingManager): Promise<void> {
  const { workspacePath, toolExecutions, gateResults, verifiedDone, goal } = state
  // Tasks without a checked project, such as those on documents, aren't committed.
  if (!verifiedDone || Object.values(gateResults).some(({ isUnchecked }) => isUnchecked)) return
  if (isCommitUnwanted(toolExecutions) || !(await isCommittedByProgram(workspacePath))) return
  try {
    if (await isGitOperationRunning(workspacePath)) return
    if (await hasCommitsSince(workspacePath, toolExecutions)) return
    const files = await filesToCommit(state)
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

/** Whether the model has said, in its closing call, that the user doesn't want a commit. */
const isCommitUnwanted = (records: readonly ToolExecutionRecord[]): boolean =>
  records.findLast(({ name }) => name === TASK_COMPLETE_TOOL)?.args.skipCommit === true

/** Whether anybody has committed something since the task's first call. The agent then commits by itself. */
async function hasCommitsSince(workspace: string, records: readonly ToolExecutionRecord[]): Promise<boolean> {
  const start = Math.min(...records.map(({ timestamp }) => timestamp))
  const latest = await git(workspace, ['log', '-g', '-1', '--date=unix', '--format=%gd']).catch(() => '') // a new repository has none
  return Number(/\{(\d+)\}/.exec(latest)?.[1] ?? 0) > Math.floor(start / 1000)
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

/**
 * Returns the files that the task has changed, without ignored ones. Returns none if one of them can't be committed
 * alone, because it also contains uncommitted changes of others, or if earlier turns have left uncommitted changes in
 * other files, which these may need.
 */
async function filesToCommit({ workspacePath, toolExecutions, request }: AgentState): Promise<string[]> {
  const nameOf = (path: string, workspace = workspacePath) => relative(workspace, path).replaceAll('\\', '/')
  const isInside = (name: string) => !name.startsWith('..') && !isAbsolute(name)
  const changes = new Map<string, TouchedFile>()
  for (const file of await touchedFiles(toolExecutions)) {
    const name = nameOf(file.path)
    if (file.isChanged && isInside(name)) changes.set(name, file)
  }
  if (changes.size === 0) return []
  const earlierTasks = (request.context.earlierMessages ?? []).flatMap(({ taskId }) => taskId ?? [])
  const earlierPaths = [...(await getBackupService().statesOverTasks(earlierTasks)).keys()]
  const earlier = new Set(
    earlierPaths.map((path) => nameOf(path, realPathOf(workspacePath))).filter(isInside),
  )
  const options = ['--porcelain', '-z', '--no-renames', '--untracked-files=all', '--ignored']
  const paths = new Set([...changes.keys(), ...earlier])
  const status = (await git(workspacePath, ['status', ...options], paths)).split('\0')
  const own = new Set(toolExecutions.flatMap(({ changeIds = [] }) => changeIds))
  const files: string[] = []
  for (const line of status) {
    const name = line.slice(3)
    if (line.startsWith('!!')) continue
    const change = changes.get(name)
    if (!change && earlier.has(name)) return []
    if (!change) continue
    const isNew = change.before === null
    // A commit would overwrite staged changes that differ from the file on disk.
    if (!isNew && /^[^ ?][^ ]/.test(line)) return []
    if (!(await isCommitted(change.before, workspacePath, name))) return []
    if (await getBackupService().hasChangesOfOthers(join(workspacePath, name), own)) return []
    files.push(name)
  }
  return files
}

/** Whether the last commit contains this state of a file. */
async function isCommitted(before: TouchedFile['before'], workspace: string, name: string): Promise<boolean> {
  const backups = getBackupService()
  const text = await backups.textOf(before)
  if (text !== undefined) return isSameText(text, await committedText(workspace, name))
  const copy = before && backups.copyOf(before)
  if (!copy) return false
  const hash = (args: string[]) => git(workspace, args).catch(() => '')
  return (await hash(['hash-object', '--no-filters', copy])) === (await hash(['rev-parse', `HEAD:./${name}`]))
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
