import { sendPageEvent } from '../../pageEvents'
import { openAddress } from '../controls/files/openOutside'

/** Stands before all else in the page: no script runs, and no address is called up. */
const SEAL = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:">`
const LAYOUT = '<style>:root { overflow: hidden } :root body { padding: 48px 56px }</style>'

/** A document's page in a closed frame as high as its text. */
export function WordPage({ html, title }: { html: string; title: string }) {
  return (
    <iframe
      className="docx-preview-sheet"
      data-theme="light"
      title={title}
      sandbox="allow-same-origin"
      srcDoc={SEAL + LAYOUT + html}
      ref={joinToPage}
    />
  )
}

/** Without scripts of its own the frame leaves its height, links and keys to the page around it. */
function joinToPage(frame: HTMLIFrameElement): () => void {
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
  return () => onResize.disconnect() // the page of a closed frame would raise an error on each drawing
}
