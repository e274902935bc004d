/*
 * Opens a file from the list of changes in a tab, or shows a message if it has been deleted.
 */
import type { GitFile } from '../../../../shared/hostApi/git'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import { fullPath } from './files'

export async function openChanged({ path, index, working_dir }: GitFile): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  // A staged deletion alone isn't enough, since the file may exist again.
  if (working_dir === 'D' || (index === 'D' && working_dir === ' ')) showToast(`${path} 已被删除`)
  else await openPathInTab(fullPath(folder, path))
}
