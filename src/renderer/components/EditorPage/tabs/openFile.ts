import { failure, messageOf } from '../../../../shared/result'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { showToast } from '../../controls/overlays/Toast'
import { loadFile, type LoadedFile } from './loadFile'
import { createModel } from './models'
import { revealPlace, type Place } from './places'
import { fileQueue } from './rereadTab'
import { addTab, tabAt, useTabs, type EditorTab } from './useTabs'

/** Opens a file in a tab, or activates its tab if it is open. Moves the cursor to `place` if given. */
export async function openPathInTab(path: string, name = fileNameOf(path), place?: Place): Promise<void> {
  try {
    const { id, message } = await tabFor(path, name, place)
    if (place) await fileQueue.drained(id) // the place may refer to text that is still being loaded
    useTabs.setState({ activeTabId: id })
    if (place) revealPlace(id, place)
    if (message) showToast(message)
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
  /** A message to show when the user opens the file. */
  message?: string
}

/** Files that are being read, so that a double click opens only one tab. */
const opening = new Map<string, Promise<OpenedTab>>()

/** Returns the file's tab, or opens a new one at the end. Rejects with a message for the user. */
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
  // Set the place before the tab is shown, so that its first line isn't recorded as visited.
  if (place) revealPlace(tab.id, place)
  addTab(tab)
  return { id: tab.id, message: loaded.message }
}

/** Creates a tab with its text model. The caller adds it to the list. */
export function newTab(path: string, name: string, { shown, text }: LoadedFile): EditorTab {
  const tab = { ...shown, id: crypto.randomUUID(), name, path, isModified: false }
  if (text) createModel(tab, text.content, text.version)
  return tab
}
