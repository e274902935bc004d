/*
 * Brings an entry into view by changing shared stores in a fixed order: sidebar, root, unfolded
 * folders, then selection. The steps that read folders are awaited, because the entry can be found
 * only among rows already loaded.
 */
import { parentOf, pathFrom } from '../../../fileTypes/paths'
import { folderPath } from '../folder/useFolder'
import { showSidebarView } from '../layout/useLayout'
import { areHiddenShown, setHiddenShown } from '../folder/hiddenFiles'
import { entriesShown, select, useSelection } from './tree/selection'
import { refreshTree, showRoot, unfold, useTree } from './tree/useTree'

/** Shows an entry in the explorer: unfolds its parent folders, scrolls to it and highlights it. */
export async function revealInExplorer(path: string): Promise<void> {
  const root = folderPath()
  if (!root || !pathFrom(root, path)) return
  showSidebarView('explorer')
  if (useTree.getState().root !== root) await showRoot(root)
  await unfold(...foldersAbove(root, path))
  // Hidden files are switched on only if the entry is still absent after its parents were
  // unfolded.
  if (!isShown(path) && !areHiddenShown()) {
    setHiddenShown(true)
    await refreshTree()
  }
  if (!isShown(path)) return
  select(path)
  useSelection.setState({ revealed: path })
}

const isShown = (path: string) => entriesShown().some((entry) => entry.path === path)

/**
 * Lists the outermost folder first: for root `/w` and path `/w/a/b/c.ts` it gives `/w/a`,
 * `/w/a/b`. The path must lie below the root, where the recursion ends.
 */
function foldersAbove(root: string, path: string): string[] {
  const parent = parentOf(path)
  return parent === root ? [] : [...foldersAbove(root, parent), parent]
}
