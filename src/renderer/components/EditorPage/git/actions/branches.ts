/*
 * Runs the branch commands for the panel and the status bar. Each hands a host call and its
 * messages to runGit, which supplies the folder. Creating, deleting and aborting ask the user
 * first, and a cancelled question ends them before Git runs.
 */
import { askForText, askIfSure } from '../../../controls/overlays/ask'
import { runGit } from './runGit'

export const checkoutBranch = (name: string) =>
  runGit((folder) => hostApi.git.checkout(folder, name), {
    done: `🔀 已切换到分支: ${name}`,
    failed: '❌ 切换分支失败: ',
  })

export async function createBranch(): Promise<void> {
  const name = await askForText({ title: '新建分支', placeholder: '分支名称' })
  if (!name) return
  await runGit((folder) => hostApi.git.branchCreate(folder, name), {
    done: `✅ 分支 ${name} 已创建`,
    failed: '❌ ',
  })
}

export async function deleteBranch(name: string): Promise<void> {
  if (!(await askIfSure(`确定要删除分支 ${name} 吗？`, '删除'))) return
  await runGit((folder) => hostApi.git.branchDelete(folder, name), {
    done: `✅ 分支 ${name} 已删除`,
    failed: '❌ 删除分支失败: ',
  })
}

/**
 * Resolves to whether the merge succeeded, which the form in Branches uses to clear its field.
 */
export const mergeBranch = (name: string) =>
  runGit((folder) => hostApi.git.merge(folder, name), {
    before: `⏳ 正在合并 ${name}...`,
    done: `✅ 已合并 ${name}`,
    failed: '❌ 合并失败: ',
    makesCommit: true,
  })

/** Aborts a merge or a similar operation, which `name` tells the user. */
export async function abortMerge(name: string): Promise<void> {
  // The name only fills in the texts, so '变基' gives the button '放弃变基'. The host call is the same
  // for each kind of operation.
  const isSure = await askIfSure(
    `确定要放弃这次${name}吗？`,
    `放弃${name}`,
    '文件会回到之前的样子，已解决的冲突和之后暂存的更改都会丢掉。',
  )
  if (!isSure) return
  await runGit((folder) => hostApi.git.abortMerge(folder), {
    done: `✅ 已回到${name}之前`,
    failed: `❌ 放弃${name}失败: `,
  })
}
