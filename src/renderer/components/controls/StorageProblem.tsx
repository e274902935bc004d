import { useStorageProblem } from '../../storage/storeWithRetry'
import './notice.css'

/** Warns that data can't be stored, because it would be lost when the window is closed. */
export function StorageProblem() {
  const problem = useStorageProblem()
  if (problem === undefined) return null
  const isFull = /ENOSPC|EDQUOT/.test(problem)
  return (
    <p className="storage-problem" role="alert">
      {isFull
        ? '磁盘已满，暂时无法保存。请先腾出空间，不要关闭窗口；有了空间会自动补上。'
        : `暂时无法保存，请先不要关闭窗口；可以保存时会自动补上。（${problem}）`}
    </p>
  )
}
