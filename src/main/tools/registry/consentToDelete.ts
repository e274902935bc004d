import { relative, sep } from 'node:path'
import type { ConsentRequest, Deletion } from './types'

type DeletionRequest = Required<Pick<ConsentRequest, 'reason' | 'deletes' | 'isUndoable'>>

/**
 * Returns the question whether files that existed before the task may be deleted. It says whether that can be undone.
 */
export function consentToDelete(deletes: Deletion[]): DeletionRequest {
  const lost = deletes.filter(({ isLost }) => isLost).length
  const [first] = deletes
  const what = deletes.length === 1 && first ? first.name : `下面的 ${deletes.length} 项`
  const undo = lost === 0 ? '可以撤销' : lost === deletes.length ? '不能撤销' : `其中 ${lost} 项不能撤销`
  return {
    reason: `会删除${/^[!-~]/.test(what) ? ' ' : ''}${what}，${undo}`,
    deletes,
    isUndoable: lost === 0,
  }
}

/** Returns the name to show for a path: relative to the folder if it lies inside, else the full path. */
export function nameInFolder(path: string, folder: string): string {
  const name = relative(folder, path)
  if (name === '') return '整个工作区'
  return name === '..' || name.startsWith(`..${sep}`) ? path : name
}
