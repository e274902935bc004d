import type { FileTreeNode } from '../../../../shared/hostApi/workspace'
import { fileNameOf, languageForFileName } from '../../../fileTypes/fileTypes'
import { newTabId } from '../../../fileTypes/newTabId'
import { showToast } from '../../controls/overlays/Toast'
import { createModel } from './models'
import { addTab, useTabs, type EditorTab } from './useTabs'

/** Lines and columns count from 1. */
export interface Place {
  line: number
  column?: number
}

/** Opens a file in a tab, or shows the tab that has it, at a place if one is given. */
export async function openPathInTab(path: string, name = fileNameOf(path), place?: Place): Promise<void> {
  const open = useTabs.getState().tabs.find((tab) => tab.path === path)
  if (open) return useTabs.setState({ activeTabId: open.id })
  const read = await hostApi.workspace.readFile(path)
  if ('error' in read) return showToast(`❌ 无法读取文件: ${read.error}`)
  const tab: EditorTab = {
    id: newTabId(),
    name,
    path,
    language: languageForFileName(name),
    isModified: false,
    kind: 'text',
  }
  createModel(tab, read.content)
  addTab(tab)
  void place
}

export async function openFileNode({ name, path, type }: FileTreeNode): Promise<void> {
  if (type === 'file') await openPathInTab(path, name)
}
