/*
 * Listens to the actions that the previewed page reports and keeps the latest one that needs a
 * notice. Text to copy goes straight to the clipboard and shows up only if that fails; the other
 * kinds are shown at once. The notice stays until it is closed or a later action replaces it.
 */
import { useEffect, useState } from 'react'
import type { PageAction } from '../../../../../shared/hostApi/preview'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { copyToClipboard } from '../../../controls/buttons/copyToClipboard'
import { openOutside, showInFolder } from '../../../controls/files/openOutside'

/**
 * Copies what the previewed page copies, and shows a line about a file that it has offered, or when it wants to print.
 */
export function PageNotice({ onOpenInBrowser }: { onOpenInBrowser(): void }) {
  const [action, setAction] = useState<PageAction>()
  useEffect(() => {
    const follow = async (next: PageAction) => {
      // The order matters: copying is tried only for the copy kind, and a success leaves any
      // earlier notice in place.
      if (next.kind !== 'copy' || !(await copyToClipboard(next.text))) setAction(next)
    }
    // The returned function ends the subscription when the component is removed.
    return hostApi.previewBrowser.onAction((next) => void follow(next))
  }, [])
  if (!action) return null
  return (
    <p className="preview-notice" role="status">
      {action.kind === 'saved' && (
        <>
          <span title={action.path}>已保存到下载文件夹：{fileNameOf(action.path)}</span>
          <Button kind="quiet" onClick={() => void openOutside(action.path)}>
            打开
          </Button>
          <Button kind="quiet" onClick={() => void showInFolder(action.path)}>
            显示在文件夹
          </Button>
        </>
      )}
      {action.kind === 'unsaved' && <span>没能保存网页给出的文件：{action.name}</span>}
      {action.kind === 'copy' && <span>没能把网页里的文字放进剪贴板</span>}
      {action.kind === 'print' && (
        <>
          <span>预览里不能打印</span>
          <Button kind="quiet" onClick={onOpenInBrowser}>
            在外部浏览器中打开
          </Button>
        </>
      )}
      <IconButton icon="X" size={14} label="关闭" onClick={() => setAction(undefined)} />
    </p>
  )
}
