import { fileNameOf, languageForFileName } from '../../../fileTypes/fileTypes'
import { isWithin, movedPath } from '../../../fileTypes/paths'
import { changeTab, removeTabs, tabAt, useTabs } from './useTabs'

/** A file, or a folder that it lies in, has another path now: its tab goes with it. */
export function followMove(from: string, to: string): void {
  for (const { id, path } of useTabs.getState().tabs) {
    if (!path || !isWithin(from, path)) continue
    const newPath = movedPath(path, from, to)
    const name = fileNameOf(newPath)
    leaveFile(newPath, id)
    changeTab(id, { path: newPath, name, language: languageForFileName(name) })
  }
}

/** The file is another tab's from now on: what was changed in its former one stays, as a text without a file. */
export function leaveFile(path: string, newId: string): void {
  const former = tabAt(path)
  if (!former || former.id === newId) return
  if (former.isModified) changeTab(former.id, { path: undefined, isOutdated: false, isGone: false })
  else removeTabs([former.id])
}
