import { fileNameOf, languageForFileName } from '../../../fileTypes/fileTypes'
import { isWithin, movedPath } from '../../../fileTypes/paths'
import { moveEncodings } from './encodings'
import { changeTab, removeTabs, tabAt, useTabs } from './useTabs'

/** Updates the tabs after a file, or a folder that contains it, has been moved. */
export function updateTabPaths(from: string, to: string): void {
  moveEncodings(from, to)
  for (const { id, path } of useTabs.getState().tabs) {
    if (!path || !isWithin(from, path)) continue
    const newPath = movedPath(path, from, to)
    const name = fileNameOf(newPath)
    detachTab(newPath, id)
    changeTab(id, { path: newPath, name, language: languageForFileName(name) })
  }
}

/**
 * Detaches the tab that had this file open, because another
 * tab has it now. Unsaved changes stay as an untitled text.
 */
export function detachTab(path: string, newId: string): void {
  const former = tabAt(path)
  if (!former || former.id === newId) return
  if (former.isModified) changeTab(former.id, { path: undefined, isOutdated: false, isGone: false })
  else removeTabs([former.id])
}
