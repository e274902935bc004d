/*
 * Turns entries into lines of text, with full paths or paths relative to the tree's root, and
 * shows a toast if copying fails.
 */
import { copyToClipboard } from '../../../controls/buttons/copyToClipboard'
import { showToast } from '../../../controls/overlays/Toast'
import { pathFrom } from '../../../../fileTypes/paths'
import type { EntryRow } from '../tree/rows'
import { useTree } from '../tree/useTree'

/** Copies the paths to the system's clipboard, one per line. */
export async function copyPaths(entries: EntryRow[], areRelative = false): Promise<void> {
  const { root } = useTree.getState()
  // The full path is used whenever no relative one results, for example without a root.
  const paths = entries.map(({ path }) => (areRelative && root && pathFrom(root, path)) || path)
  if (!(await copyToClipboard(paths.join('\n')))) showToast('❌ 复制失败')
}
