import { useEffect, useState } from 'react'
import { isInFolder } from '../../../shared/isInFolder'
import { markdownOf } from '../../fileTypes/paths'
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
export function DocxPreview({ title, html, docxPath, workspacePath, onClose }: DocxPreviewProps) {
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
      <DocumentSheet title={title} html={html} docxPath={docxPath} />
    </aside>
  )
}

/** The document by itself. */
export const DocumentSheet = ({ title, html, docxPath }: ShownDocument) => (
  <div className="docx-preview-body" key={docxPath}>
    {html ? <WordPage html={html} title={title} /> : <MarkdownCopy path={docxPath} />}
  </div>
)

function MarkdownCopy({ path }: { path: string }) {
  const [text, setText] = useState<string>()
  useEffect(() => {
    let isWanted = true
    void hostApi.workspace.readFile(markdownOf(path)).then((read) => {
      if (isWanted) setText('content' in read ? read.content : '')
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
