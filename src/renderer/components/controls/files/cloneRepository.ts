import type { Workspace } from '../../../../shared/hostApi/workspace'
import { failure } from '../../../../shared/result'
import { askForText } from '../overlays/ask'
import { showToast } from '../overlays/Toast'

/** Asks for a repository's address and for a folder to copy it into. Answers where it lies then. */
export async function cloneRepository(): Promise<Workspace | null> {
  const url = await askForText({ title: '克隆 Git 仓库', placeholder: '输入 Git 仓库 URL...' })
  if (!url) return null
  showToast('⏳ 正在克隆仓库...')
  const answer = await hostApi.git.clone(url).catch(failure)
  if ('canceled' in answer) return null
  if (!answer.success) {
    showToast(`❌ 克隆失败: ${answer.error}`)
    return null
  }
  const { path, name } = answer
  showToast(`✅ 克隆成功: ${name}`)
  await hostApi.workspace.addRecent(path, name)
  return { path, name }
}
