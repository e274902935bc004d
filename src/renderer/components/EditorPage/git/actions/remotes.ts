import { askToChoose } from '../../../controls/overlays/ask'
import { cloneRepository } from '../../../controls/files/cloneRepository'
import { showToast } from '../../../controls/overlays/Toast'
import { openFolder } from '../../folder/useFolder'
import { runGit } from './runGit'
import { useGit } from '../useGit'
import { EVERYTHING } from './staging'

export const fetchAll = () =>
  runGit((folder) => hostApi.git.fetch(folder), {
    before: '⏳ 正在获取...',
    done: '✅ 获取成功',
    failed: '❌ 获取失败: ',
    connects: true,
  })

export const pull = () =>
  runGit((folder) => hostApi.git.pull(folder), {
    before: '⏳ 正在拉取...',
    done: '✅ 拉取成功',
    failed: '❌ 拉取失败: ',
    connects: true,
    makesCommit: hasOwnCommits(), // if there are new remote commits too, Git creates a merge commit
  })

const hasOwnCommits = () => useGit.getState().ahead > 0

export const push = () =>
  runGit((folder) => hostApi.git.push(folder), {
    before: '⏳ 正在推送...',
    done: '✅ 推送成功',
    failed: '❌ 推送失败: ',
    connects: true,
  })

/**
 * Pulls, stages everything and pushes; stops at the first failure. Pulls first, because Git doesn't merge
 * into staged changes.
 */
export async function sync(): Promise<void> {
  showToast('🔄 同步中 (拉取 → 暂存 → 推送)...')
  const isDone =
    (await runGit((folder) => hostApi.git.pull(folder), {
      failed: '❌ 拉取失败: ',
      connects: true,
      makesCommit: hasOwnCommits(),
    })) &&
    (await runGit((folder) => hostApi.git.add(folder, EVERYTHING), { failed: '❌ 暂存失败: ' })) &&
    (await runGit((folder) => hostApi.git.push(folder), { failed: '❌ 推送失败: ', connects: true }))
  if (isDone) showToast('✅ 同步成功')
}

export const addRemote = (name: string, url: string) =>
  runGit((folder) => hostApi.git.remoteAdd(folder, name || 'origin', url), {
    done: '✅ 远程仓库已添加',
    failed: '❌ ',
  })

export const initRepository = () =>
  runGit((folder) => hostApi.git.init(folder), { done: '✅ Git 仓库已初始化', failed: '❌ 初始化失败: ' })

/** Clones a repository into another folder and offers to open that. */
export async function cloneAndOpen(): Promise<void> {
  const folder = await cloneRepository()
  if (!folder) return
  const isWanted = await askToChoose({
    title: `在编辑器中打开「${folder.name}」吗？`,
    choices: [{ label: '打开', answer: true }],
  })
  if (isWanted) openFolder(folder)
}
