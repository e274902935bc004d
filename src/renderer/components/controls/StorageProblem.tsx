import { useStorageProblem } from '../../storage/storeWithRetry'
import './notice.css'

/** Warns that data can't be stored, because it would be lost when the window is closed. */
export function StorageProblem() {
  const problem = useStorageProblem()
  if (problem === undefined) return null
  return (
    <p className="storage-problem" role="alert">
      {explanationOf(problem)}
    </p>
  )
}

function explanationOf(problem: string): string {
  if (/ENOSPC|EDQUOT/.test(problem))
    return '磁盘已满，暂时无法保存。请先腾出空间，不要关闭窗口；有了空间会自动补上。'
  if (/EROFS|EACCES|EPERM/.test(problem))
    return `数据文件夹不能写入，暂时无法保存。请检查它的权限，不要关闭窗口；可以写入时会自动补上。（${problem}）`
  return `暂时无法保存，请先不要关闭窗口；可以保存时会自动补上。（${problem}）`
}
