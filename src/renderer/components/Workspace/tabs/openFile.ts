import { failure, messageOf } from '../../../../shared/result'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { newTabId } from '../../../fileTypes/newTabId'
import { showToast } from '../../controls/overlays/Toast'
import { loadFile, type LoadedFile } from './loadFile'
import { createModel } from './models'
import { revealPlace, type Place } from './places'
import { fileTurns } from './rereadTab'
import { addTab, tabAt, useTabs, type EditorTab } from './useTabs'

/** Opens a file in a tab, or shows the tab that has it, at a place if one is given. */
export async function openPathInTab(path: string, name = fileNameOf(path), place?: Place): Promise<void> {
  try {
    const { id, remark } = await tabFor(path, name, place)
    if (place) await fileTurns.drained(id) // it is one of the text that the file has just got
    useTabs.setState({ activeTabId: id })
    if (place) revealPlace(id, place)
    if (remark) showToast(remark)
  } catch (error) {
    showToast(messageOf(error))
  }
}

export async function openFileDialog(): Promise<void> {
  const chosen = await hostApi.file.open().catch(failure)
  if (!chosen) return
  if ('error' in chosen) showToast(`❌ 无法读取文件: ${chosen.error}`)
  else await openPathInTab(chosen.path, chosen.name)
}

interface OpenedTab {
  id: string
  /** What whoever opens the file should know. */
  remark?: string
}

/** Files that are being read. A double click opens one tab. */
const opening = new Map<string, Promise<OpenedTab>>()

/** The tab that has the file, or a new one at the end. Rejects with a text for the user. */
export async function tabFor(path: string, name: string, place?: Place): Promise<OpenedTab> {
  const open = tabAt(path)
  if (open) return { id: open.id }
  const pending = opening.get(path) ?? readInTab(path, name, place).finally(() => opening.delete(path))
  opening.set(path, pending)
  return pending
}

async function readInTab(path: string, name: string, place?: Place): Promise<OpenedTab> {
  const loaded = await loadFile(path, name)
  const tab = newTab(path, name, loaded)
  if (place) revealPlace(tab.id, place) // before it is shown, or its first line would count as visited
  addTab(tab)
  return { id: tab.id, remark: loaded.remark }
}

/** Its text is there; the list gets it at once. */
export function newTab(path: string, name: string, { shown, text }: LoadedFile): EditorTab {
  const tab = { ...shown, id: newTabId(), name, path, isModified: false }
  if (text) createModel(tab, text.content, text.version)
  return tab
}
