import { fileNameOf, languageForFileName } from '../../../fileTypes/fileTypes'
import { isWithin, movedPath } from '../folder/paths'
import { changeTab, useTabs } from './useTabs'

/** A file, or a folder that it lies in, has another path now: its tab goes with it. */
export function followMove(from: string, to: string): void {
  for (const { id, path } of useTabs.getState().tabs) {
    if (!path || !isWithin(from, path)) continue
    const name = fileNameOf(movedPath(path, from, to))
    changeTab(id, { path: movedPath(path, from, to), name, language: languageForFileName(name) })
  }
}
