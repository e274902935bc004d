import { sendPageEvent } from '../../pageEvents'
import { openAddress } from '../controls/files/openOutside'

/** Inserted at the start of the page. Blocks scripts and requests. */
const CONTENT_SECURITY_POLICY = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:">`
const LAYOUT = '<style>:root { overflow: hidden } :root body { padding: 48px 56px }</style>'

/** Shows a document's HTML in a sandboxed frame that is as high as its content. */
export function WordPage({ html, title }: { html: string; title: string }) {
  return (
    <iframe
      className="docx-preview-sheet"
      data-theme="light"
      title={title}
      sandbox="allow-same-origin"
      srcDoc={CONTENT_SECURITY_POLICY + LAYOUT + html}
      ref={connectFrame}
    />
  )
}

/** Handles the frame's size, links and keys from outside, because scripts are disabled inside. */
function connectFrame(frame: HTMLIFrameElement): () => void {
  const onResize = new ResizeObserver(() => {
    frame.style.height = `${frame.contentDocument!.body.offsetHeight}px`
  })
  frame.addEventListener('load', () => {
    const { body } = frame.contentDocument!
    onResize.disconnect()
    onResize.observe(body)
    body.addEventListener('click', (event) => {
      const link = (event.target as Element).closest('a')
      if (!link) return
      event.preventDefault()
      void openAddress(link.href)
    })
    body.addEventListener('keydown', ({ key }) => {
      if (key === 'Escape') sendPageEvent('global:escape')
    })
  })
  return () => onResize.disconnect() // observing a removed frame would cause errors
}
