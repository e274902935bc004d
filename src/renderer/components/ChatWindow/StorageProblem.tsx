import { useStorageProblem } from '../../storage/keepStored'

/** Says at once when something of this window can't be stored: it would be lost with the window. */
export function StorageProblem() {
  const problem = useStorageProblem()
  if (problem === undefined) return null
  return (
    <p className="chat-unstored" role="alert">
      暂时无法保存，请先不要关闭窗口；可以保存时会自动补上。（{problem}）
    </p>
  )
}
