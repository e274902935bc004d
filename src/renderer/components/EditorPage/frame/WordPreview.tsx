/*
 * Shows a document beside the editor in a panel that can be resized, and nothing while there is
 * none.
 */
import { useEffect, useRef, useState } from 'react'
import { showBesideEditor, useBesideEditor } from '../../Documents/besideEditor'
import { DocxPreview } from '../../Documents/DocxPreview'
import { ResizeHandle, clamp } from '../../controls/layout/ResizeHandle'

/** Shows the last Word document that was created while the editor was open. */
export function WordPreview() {
  const document = useBesideEditor(({ document }) => document)
  const [width, setWidth] = useState(400)
  const panel = useRef<HTMLDivElement>(null)
  // Must come before the early return, so that the first document can arrive while nothing is
  // shown.
  useEffect(() => hostApi.docx.onPreviewUpdate(showBesideEditor), [])
  if (!document) return null
  // The handle is at the panel's left: with the right edge at 1200, dragging to 700 gives a width
  // of 500, and dragging to 1100 gives 200, the minimum.
  const resize = (x: number) => setWidth(clamp(panel.current!.getBoundingClientRect().right - x, 200, 800))
  return (
    <>
      <ResizeHandle direction="column" label="文档预览宽度" onDrag={({ x }) => resize(x)} />
      <div ref={panel} className="workspace-document" style={{ width }}>
        <DocxPreview {...document} onClose={() => showBesideEditor(null)} />
      </div>
    </>
  )
}
