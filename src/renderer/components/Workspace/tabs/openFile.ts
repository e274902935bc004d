import type { FileTreeNode } from '../../../../shared/hostApi/workspace'
import { fileNameOf, languageForFileName } from '../../../fileTypes/fileTypes'
import { newTabId } from '../../../fileTypes/newTabId'
import { showToast } from '../../controls/overlays/Toast'
import { createModel } from './models'
import { revealPlace, type Place } from './places'
import { addTab, useTabs, type EditorTab } from './useTabs'

/** Opens a file in a tab, or shows the tab that has it, at a place if one is given. */
export async function openPathInTab(path: string, name = fileNameOf(path), place?: Place): Promise<void> {
  const open = useTabs.getState().tabs.find((tab) => tab.path === path)
  if (open) {
    useTabs.setState({ activeTabId: open.id })
    if (place) revealPlace(open.id, place)
    return
  }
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
  if (place) revealPlace(tab.id, place)
}

export async function openFileNode({ name, path, type }: FileTreeNode): Promise<void> {
  if (type === 'file') await openPathInTab(path, name)
}
