import type { GitFile, GitStatus } from '../../../../../shared/hostApi/git'
import { askIfSure } from '../../../controls/overlays/ask'
import { folderPath } from '../../folder/useFolder'
import { rereadTab } from '../../tabs/rereadTab'
import { tabAt } from '../../tabs/useTabs'
import { runGit } from './runGit'
import { changeLists, fullPath } from '../files'
import { useGit } from '../useGit'

export const EVERYTHING = ['-A']

export const stage = (paths: string[], done?: string) =>
  runGit((folder) => hostApi.git.add(folder, paths), { done, failed: '❌ 暂存失败: ' })

export const stageAll = () => stage(EVERYTHING, '✅ 已暂存所有更改')

export const unstage = (files: GitFile[], done?: string) =>
  runGit((folder) => hostApi.git.unstage(folder, files.flatMap(oldAndNewPath)), {
    done,
    failed: '❌ 取消暂存失败: ',
  })

/** Returns both paths of a renamed file, because Git stages the old one separately. */
const oldAndNewPath = ({ from, path }: GitFile) => (from === undefined ? [path] : [from, path])

export async function unstageAll(): Promise<void> {
  const folder = folderPath()
  const files = folder ? stagedIn((await statusNow(folder)).files) : []
  if (files.length > 0) await unstage(files, '✅ 已取消暂存所有更改')
}

export async function unstageNow(folder: string): Promise<void> {
  const { files } = await statusNow(folder)
  await hostApi.git.unstage(folder, stagedIn(files).flatMap(oldAndNewPath))
}

/** Reads the current status, since files may have changed after the last refresh. */
export async function statusNow(folder: string): Promise<Pick<GitStatus, 'files' | 'unfinished'>> {
  const result = await hostApi.git.status(folder)
  return 'status' in result ? result.status : useGit.getState()
}

export const stagedIn = (files: GitFile[]): GitFile[] =>
  changeLists(files).find(({ id }) => id === 'staged')?.files ?? []

/** Restores a file to its staged or committed content, and drops unsaved changes in its tab. */
export async function discard({ path }: GitFile): Promise<void> {
  const isSure = await askIfSure(`确定要丢弃 ${path} 的更改吗？`, '丢弃更改')
  const folder = folderPath()
  if (!isSure || !folder) return
  const isDone = await runGit(() => hostApi.git.restore(folder, [path]), {
    done: `✅ ${path} 已恢复`,
    failed: '❌ 恢复失败: ',
  })
  const tab = tabAt(fullPath(folder, path))
  if (isDone && tab) await rereadTab(tab.id, { discardChanges: true })
}
