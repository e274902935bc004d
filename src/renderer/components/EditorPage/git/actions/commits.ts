import { create } from 'zustand'
import type { GitLogEntry, GitResetMode } from '../../../../../shared/hostApi/git'
import { askForText, askToChoose } from '../../../controls/overlays/ask'
import { isAutoSaveOn } from '../../tabs/autoSave'
import { savableModifiedTabs, saveAllTabs, saveSilently } from '../../tabs/saveTab'
import { runGit } from './runGit'
import { isConflicted } from '../files'
import { useGit } from '../useGit'
import { EVERYTHING, stagedIn, statusNow, unstageNow } from './staging'

interface Draft {
  message: string
  /** Whether the commit replaces the last one. */
  isAmending: boolean
  isRunning: boolean
}

/** The commit message that is being written. */
export const useDraft = create<Draft>()(() => ({ message: '', isAmending: false, isRunning: false }))

/** Commits the staged files, or all changes if none are staged. `next` runs after a successful commit. */
export async function commitDraft(next?: { name: string; run(): Promise<unknown> }): Promise<void> {
  const { message, isAmending, isRunning } = useDraft.getState()
  if (isRunning || !isCommittable(message)) return
  useDraft.setState({ isRunning: true })
  const done = next && `✅ 提交成功，正在${next.name}...`
  const isDone = await commitWith(message.trim(), isAmending, done).finally(() =>
    useDraft.setState({ isRunning: false }),
  )
  if (!isDone) return
  // The user may have begun the next message while the commit was running.
  useDraft.setState((draft) => (draft.message === message ? { message: '', isAmending: false } : draft))
  await next?.run()
}

/** Returns whether a commit is possible. For an unfinished merge, Git provides a message itself. */
export const isCommittable = (message: string, unfinished = useGit.getState().unfinished): boolean =>
  message.trim() !== '' || unfinished !== undefined

/** Asks for a message and commits. */
export async function commit(): Promise<void> {
  const message = await askForText({ title: '请输入提交消息：' })
  if (message) await commitWith(message)
}

async function commitWith(message: string, isAmending = false, done?: string): Promise<boolean> {
  if (!(await saveBeforeCommit())) return false
  if (isAmending)
    return runGit((folder) => hostApi.git.amend(folder, message), {
      done: done ?? '✅ 提交已修正',
      failed: '❌ 修正失败: ',
      makesCommit: true,
    })
  const commit = async (folder: string) => {
    const paths = await pathsToStage(folder)
    const added = paths.length > 0 && (await hostApi.git.add(folder, paths))
    if (added && !added.success) return added
    const made = await hostApi.git.commit(folder, message)
    // If a hook has refused the commit, unstage the files,
    // so that the next try includes the user's corrections.
    if (!made.success && paths === EVERYTHING) await unstageNow(folder)
    return made
  }
  return runGit(commit, {
    done: done ?? '✅ 提交成功',
    failed: '❌ 提交失败: ',
    makesCommit: true,
  })
}

/**
 * Returns the paths to stage before a commit: all changes, unless the user has staged some. A merge only
 * needs the files that had conflicts.
 */
async function pathsToStage(folder: string): Promise<string[]> {
  const { files, unfinished } = await statusNow(folder)
  const conflicted = files.filter(isConflicted).map(({ path }) => path)
  if (unfinished || conflicted.length > 0) return conflicted
  return stagedIn(files).length > 0 ? [] : EVERYTHING
}

/** Offers to save modified files, because a commit only includes what has been saved. */
async function saveBeforeCommit(): Promise<boolean> {
  if (isAutoSaveOn()) await saveSilently()
  const count = savableModifiedTabs().length
  if (count === 0) return true
  const choice = await askToChoose({
    title: `${count} 个文件有未保存的改动`,
    message: '没有保存的改动不会进入这次提交。',
    choices: [
      { label: '直接提交', answer: 'commit' },
      { label: '保存并提交', answer: 'save' },
    ],
  })
  if (choice === 'save') await saveAllTabs()
  return choice === 'commit' || (choice === 'save' && savableModifiedTabs().length === 0)
}

/** Shortens a commit's hash. A branch's name is returned unchanged. */
export const shortHash = (commit: string) => commit.replace(/^([0-9a-f]{7})[0-9a-f]+$/, '$1')

export async function revert(
  { hash, message }: GitLogEntry,
  title = `确定要撤销提交 ${shortHash(hash)} 吗？`,
): Promise<void> {
  const isSure = await askToChoose({ title, message, choices: [{ label: '撤销提交', answer: true }] })
  if (!isSure) return
  await runGit((folder) => hostApi.git.revert(folder, hash), {
    before: '⏳ 正在撤销提交...',
    done: `✅ 已撤销提交 ${shortHash(hash)}`,
    failed: '❌ 撤销失败: ',
    makesCommit: true,
  })
}

export async function reset(mode: GitResetMode, target: string): Promise<boolean> {
  const isHard = mode === 'hard'
  const isSure = await askToChoose({
    title: `确定执行 git reset --${mode} ${target} 吗？`,
    message: isHard ? '⚠️ Hard Reset 会丢弃所有工作区更改！' : undefined,
    choices: [{ label: '重置', answer: true, isDanger: isHard }],
  })
  if (!isSure) return false
  return runGit((folder) => hostApi.git.reset(folder, mode, target), {
    before: '⏳ 正在重置...',
    done: `✅ 已重置到 ${shortHash(target)} (--${mode})`,
    failed: '❌ 重置失败: ',
  })
}
