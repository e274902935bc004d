import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Icon } from '../../../../theme/Icon'
import { readAttachments } from './readAttachments'
import './dropArea.css'

/** Files may be dropped anywhere on the window: left to itself, the browser would open them in place of the program. */
export function DropArea({ conversationId }: { conversationId: string }) {
  const [isOver, setOver] = useState(false)
  const area = useRef<HTMLDivElement>(null)
  const take = useEffectEvent((files: FileList) => {
    const isInSight =
      area.current?.parentElement?.checkVisibility() && !document.querySelector('dialog[open]')
    if (isInSight && files.length > 0) void readAttachments(conversationId, [...files])
  })
  useEffect(() => {
    const { signal, abort } = withAbort()
    const hear = (name: 'dragenter' | 'dragover' | 'dragleave' | 'drop', act?: (event: DragEvent) => void) =>
      window.addEventListener(
        name,
        (event) => {
          event.preventDefault()
          act?.(event)
        },
        { signal },
      )
    hear('dragenter', ({ dataTransfer }) => setOver((dataTransfer?.items.length ?? 0) > 0))
    hear('dragover')
    hear('dragleave', ({ relatedTarget }) => relatedTarget === null && setOver(false)) // only then it has left the window
    hear('drop', ({ dataTransfer }) => {
      setOver(false)
      if (dataTransfer) take(dataTransfer.files)
    })
    return abort
  }, [])
  return (
    <div ref={area} className="drop-area" hidden={!isOver}>
      <Icon name="Folder" size={28} />
      拖放文件到此处上传
    </div>
  )
}

function withAbort() {
  const controller = new AbortController()
  return { signal: controller.signal, abort: () => controller.abort() }
}
