import { useEffect, useState } from 'react'
import { usePageEvent } from '../../../pageEvents'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../../controls/Button'
import { StreamingMarkdown } from '../../Markdown/StreamingMarkdown'
import { WordPage } from './WordPage'
import './docxPreview.css'

interface DocxPreviewProps {
  /** The name of the file. */
  title: string
  /** How the document looks; without it its Markdown copy is read. */
  html?: string
  docxPath: string
  onClose(): void
}

/** A generated document to read, as a sheet of paper beside the conversation. */
export function DocxPreview({ title, html, docxPath, onClose }: DocxPreviewProps) {
  usePageEvent('global:escape', onClose)
  return (
    <aside className="docx-preview" aria-label="文档预览">
      <header>
        <Icon name="FileText" size={14} />
        <h2 title={docxPath}>{title}</h2>
        <IconButton icon="X" label="关闭预览" onClick={onClose} />
      </header>
      <div className="docx-preview-body" key={docxPath}>
        {html ? <WordPage html={html} title={title} /> : <MarkdownCopy path={docxPath} />}
      </div>
    </aside>
  )
}

/** The same text lies beside the Word file as Markdown. */
function MarkdownCopy({ path }: { path: string }) {
  const [text, setText] = useState<string>()
  useEffect(() => {
    let isWanted = true
    void hostApi.workspace.readFile(path.replace(/\.docx$/i, '.md')).then((read) => {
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
