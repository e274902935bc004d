import { useEffect, useRef } from 'react'
import { Badge } from '../../controls/Badge'
import { IconButton } from '../../controls/buttons/Button'
import type { WebviewPanelRecord } from './webviews'

interface WebviewPanelProps {
  panel: WebviewPanelRecord
  onClose(panelId: string): void
}

/** A document of someone else's: it reaches neither this page nor the program. */
export function WebviewPanel({ panel, onClose }: WebviewPanelProps) {
  const { panelId, viewType, html, options, address, version } = panel
  const title = panel.title || viewType
  return (
    <section className="webview-panel" aria-label={title}>
      <header>
        <strong>{title}</strong>
        <Badge>{viewType}</Badge>
        <IconButton icon="X" size={14} label="关闭面板" onClick={() => onClose(panelId)} />
      </header>
      {!html && <em>正在加载 Webview 内容...</em>}
      {html && options?.enableScripts === false && <iframe title={title} sandbox="" srcDoc={html} />}
      {html && options?.enableScripts !== false && (
        <ScriptedFrame title={title} html={html} address={address} version={version} />
      )}
    </section>
  )
}

interface ScriptedFrameProps {
  title: string
  html: string
  address?: string
  version?: number
}

/** This page's policy forbids scripts in what it holds; that of the empty page, which takes the document, doesn't. */
function ScriptedFrame({ title, html, address = '/web-preview.html', version }: ScriptedFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const written = useRef<HTMLIFrameElement>(null)
  /** How far it is scrolled, by its own account. The next version of the document goes on there. */
  const scrollTop = useRef(0)
  useEffect(() => {
    const keepScrollTop = ({ source, data }: MessageEvent<unknown>) => {
      if (source === frame.current?.contentWindow && typeof data === 'number') scrollTop.current = data
    }
    addEventListener('message', keepScrollTop)
    return () => removeEventListener('message', keepScrollTop)
  }, [])
  const write = (loaded: HTMLIFrameElement) => {
    if (written.current === loaded) return // the written document has loaded
    written.current = loaded
    // It has no origin that could be named.
    loaded.contentWindow?.postMessage({ html, scrollTop: scrollTop.current }, '*')
  }
  return (
    <iframe
      key={`${version} ${html}`}
      ref={frame}
      title={title}
      sandbox="allow-scripts"
      src={address}
      onLoad={({ currentTarget }) => write(currentTarget)}
    />
  )
}
