import { useRef } from 'react'
import { IconButton } from '../../controls/buttons/Button'
import type { WebviewPanelRecord } from './webviews'

interface WebviewPanelProps {
  panel: WebviewPanelRecord
  onClose(panelId: string): void
}

/** A document of someone else's: it reaches neither this page nor the program. */
export function WebviewPanel({ panel, onClose }: WebviewPanelProps) {
  const { panelId, viewType, html, options } = panel
  const title = panel.title || viewType
  return (
    <section className="webview-panel" aria-label={title}>
      <header>
        <strong>{title}</strong>
        <small>{viewType}</small>
        <IconButton icon="X" size={14} label="关闭面板" onClick={() => onClose(panelId)} />
      </header>
      {!html && <em>正在加载 Webview 内容...</em>}
      {html && options?.enableScripts === false && <iframe title={title} sandbox="" srcDoc={html} />}
      {html && options?.enableScripts !== false && <ScriptedFrame key={html} title={title} html={html} />}
    </section>
  )
}

/** This page's policy forbids scripts in what it holds; that of the empty page, which takes the document, doesn't. */
function ScriptedFrame({ title, html }: { title: string; html: string }) {
  const isWritten = useRef(false)
  const write = (frame: HTMLIFrameElement) => {
    if (isWritten.current) return // the written document has loaded
    isWritten.current = true
    frame.contentWindow?.postMessage(html, '*') // it has no origin that could be named
  }
  return (
    <iframe
      title={title}
      sandbox="allow-scripts"
      src="/web-preview.html"
      onLoad={({ currentTarget }) => write(currentTarget)}
    />
  )
}
