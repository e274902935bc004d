import { openPathInTab } from '../../tabs/openFile'
import type { EntryRow } from '../tree/rows'
import { fold, unfold, useTree } from '../tree/useTree'

/** Opens a file in a tab, or folds or unfolds a folder. */
export async function openEntry({ kind, path, name }: EntryRow): Promise<void> {
  if (kind === 'file') await openPathInTab(path, name)
  else if (useTree.getState().unfolded.has(path)) fold(path)
  else await unfold(path)
}
