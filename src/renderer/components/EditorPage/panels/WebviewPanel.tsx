import { useEffect, useRef } from 'react'
import { IconButton } from '../../controls/buttons/Button'
import type { WebPreview } from './webviews'

interface WebviewPanelProps {
  preview: WebPreview
  onClose(tabId: string): void
}

/** A live preview of the web page in the editor. It can access neither this page nor the program. */
export const WebviewPanel = ({ preview, onClose }: WebviewPanelProps) => (
  <section className="webview-panel" aria-label={preview.title}>
    <header>
      <strong>{preview.title}</strong>
      <IconButton icon="X" size={14} label="关闭预览" onClick={() => onClose(preview.tabId)} />
    </header>
    <PreviewFrame {...preview} />
  </section>
)

/**
 * Loads an empty page from a separate origin and sends it
 * the document, so that its scripts run as on the web.
 */
function PreviewFrame({ title, html, address, version }: WebPreview) {
  const frame = useRef<HTMLIFrameElement>(null)
  const written = useRef<HTMLIFrameElement>(null)
  /** The scroll position that the preview reports. It is restored when the document changes. */
  const scrollTop = useRef(0)
  useEffect(() => {
    const keepScrollTop = ({ source, data }: MessageEvent<unknown>) => {
      if (source === frame.current?.contentWindow && typeof data === 'number') scrollTop.current = data
    }
    addEventListener('message', keepScrollTop)
    return () => removeEventListener('message', keepScrollTop)
  }, [])
  const write = (loaded: HTMLIFrameElement) => {
    if (written.current === loaded) return // the event was sent by the written document
    written.current = loaded
    loaded.contentWindow?.postMessage({ html, scrollTop: scrollTop.current }, new URL(address).origin)
  }
  return (
    <iframe
      key={`${version} ${html}`}
      ref={frame}
      title={title}
      // oxlint-disable-next-line react/iframe-missing-sandbox -- safe for a page of another origin
      sandbox="allow-scripts allow-same-origin allow-forms allow-modals allow-popups allow-downloads"
      src={address}
      onLoad={({ currentTarget }) => write(currentTarget)}
    />
  )
}
