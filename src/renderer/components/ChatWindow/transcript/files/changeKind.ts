import { fileNameOf } from '../../../../fileTypes/fileTypes'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'

/** Returns a label for what has happened to a file. */
export function changeKind({ isDeletedFile, isNewFile, movedFrom }: TaskFileChange): string {
  if (isDeletedFile) return '删除'
  if (movedFrom !== undefined) return '移动'
  return isNewFile ? '新增' : '修改'
}

/** Returns the file's name. For a moved file, adds the former name, or the former folder if only that has changed. */
export function changedName({ filePath, movedFrom }: TaskFileChange): string {
  const name = fileNameOf(filePath)
  if (movedFrom === undefined) return name
  const former = fileNameOf(movedFrom)
  return `${name} ← ${former === name ? fileNameOf(movedFrom.slice(0, -name.length)) : former}`
}

/** Returns why a change may have been made by something else than the task; usually undefined. */
export function uncertaintyOf({ isShared, isForeign, isLater }: TaskFileChange): string | undefined {
  if (isLater) return '程序关闭之后改动的'
  if (isForeign) return '命令运行时别的程序改动的'
  return isShared ? '也可能是同时运行的另一个任务改动的' : undefined
}
