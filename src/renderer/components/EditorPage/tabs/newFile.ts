import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { createModel } from './models'
import { openPathInTab } from './openFile'
import { addTab, useTabs, type EditorTab } from './useTabs'

/** Opens an untitled text, which gets a file when it is saved. Returns the tab's id. */
export function openUntitledTab(name = nextUntitledName()): string {
  const tab: EditorTab = {
    id: crypto.randomUUID(),
    name,
    language: 'plaintext',
    isModified: false,
    kind: 'text',
  }
  createModel(tab)
  addTab(tab)
  return tab.id
}

function nextUntitledName(): string {
  const taken = new Set(useTabs.getState().tabs.map(({ name }) => name))
  let number = 1
  while (taken.has(`untitled-${number}.txt`)) number++
  return `untitled-${number}.txt`
}

/** Creates a file in the open folder and opens it. The name may start with existing subfolders. */
export async function createWorkspaceFile(name: string): Promise<void> {
  const folder = folderPath()
  if (!folder) return showToast('❌ 请先打开一个工作区')
  const created = await hostApi.workspace.createFile(folder, name)
  if (!created.success) return showToast(`❌ 创建文件失败: ${created.error || '未知错误'}`)
  await openPathInTab(created.path)
}
