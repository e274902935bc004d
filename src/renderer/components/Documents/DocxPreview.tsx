import { useEffect, useState } from 'react'
import { isInFolder } from '../../../shared/isInFolder'
import { Icon } from '../../theme/Icon'
import { IconButton } from '../controls/buttons/Button'
import { openOutside } from '../controls/files/openOutside'
import { StreamingMarkdown } from '../Markdown/StreamingMarkdown'
import type { ShownDocument } from './besideEditor'
import { SaveToWorkspace } from './SaveToWorkspace'
import { WordPage } from './WordPage'
import './docxPreview.css'

interface DocxPreviewProps extends ShownDocument {
  /** The folder in which the conversation works. */
  workspacePath?: string
  onClose(): void
}

/** A generated document to read, as a sheet of paper beside the conversation. */
export function DocxPreview({ title, html, size, docxPath, workspacePath, onClose }: DocxPreviewProps) {
  return (
    <aside className="docx-preview" aria-label="文档预览">
      <header>
        <Icon name="FileText" size={14} />
        <h2 title={docxPath}>{title}</h2>
        {isInFolder(docxPath, workspacePath) && <small>工作空间</small>}
        <span />
        {workspacePath && !isInFolder(docxPath, workspacePath) && (
          <SaveToWorkspace key={docxPath} path={docxPath} folder={workspacePath} />
        )}
        <IconButton icon="ExternalLink" label="在外部程序中打开" onClick={() => openOutside(docxPath)} />
        <IconButton icon="X" label="关闭预览" onClick={onClose} />
      </header>
      <DocumentSheet title={title} html={html} size={size} docxPath={docxPath} />
    </aside>
  )
}

/** The document by itself. What was changed in Word since it was made is read from the file. */
export function DocumentSheet({ title, html, size, docxPath }: ShownDocument) {
  const sizeNow = useSizeNow(docxPath, size)
  const isAsMade = size === undefined || sizeNow === undefined || sizeNow === size
  return (
    <div className="docx-preview-body" key={docxPath}>
      {html && isAsMade ? (
        <WordPage html={html} title={title} />
      ) : (
        <DocumentText key={sizeNow} path={docxPath} />
      )}
    </div>
  )
}

/** Looked at again whenever the user comes back to the window. */
function useSizeNow(path: string, sizeMade: number | undefined): number | undefined {
  const [found, setFound] = useState<{ sizeMade?: number; size?: number }>({})
  useEffect(() => {
    let isWanted = true
    const look = () =>
      void hostApi.fsBridge.stat(path).then((file) => {
        if (isWanted && 'size' in file) setFound({ sizeMade, size: file.size })
      })
    look()
    window.addEventListener('focus', look)
    return () => {
      isWanted = false
      window.removeEventListener('focus', look)
    }
  }, [path, sizeMade])
  return found.sizeMade === sizeMade ? found.size : undefined
}

function DocumentText({ path }: { path: string }) {
  const [text, setText] = useState<string>()
  useEffect(() => {
    let isWanted = true
    void hostApi.artifact.readText(path).then((read) => {
      if (isWanted) setText(read.success ? read.data : '')
    })
    return () => void (isWanted = false)
  }, [path])
  if (text === undefined) return null
  if (!text.trim()) return <p className="docx-preview-none">暂无文档预览</p>
  return (
    <article className="docx-preview-sheet" data-theme="light">
      <StreamingMarkdown text={text} />
    </article>
  )
}
