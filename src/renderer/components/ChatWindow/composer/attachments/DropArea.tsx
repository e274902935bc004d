import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { isEditorWindow } from '../../../../editorWindow'
import { Icon } from '../../../../theme/Icon'
import { readAttachments } from './readAttachments'
import './dropArea.css'

const events = ['dragenter', 'dragover', 'dragleave', 'drop'] as const

/** Accepts dropped files: in the main window anywhere while the chat is visible, beside the editor only on the chat. */
export function DropArea({ conversationId }: { conversationId: string }) {
  const [isOver, setOver] = useState(false)
  const area = useRef<HTMLDivElement>(null)

  const follow = useEffectEvent((event: DragEvent) => {
    const { type, dataTransfer, relatedTarget, target } = event
    const chat = area.current?.closest('.chat-window')
    // Files dropped on the editor are opened there.
    const isForChat = !isEditorWindow() || chat?.contains(target as Node)
    const isInSight = isForChat === true && chat?.checkVisibility() === true
    // Otherwise the browser would navigate to the file and close the program's page.
    if (isInSight || dataTransfer?.types.includes('Files')) event.preventDefault()
    if (type === 'dragenter') setOver(isInSight && (dataTransfer?.items.length ?? 0) > 0)
    if (type === 'drop' || (type === 'dragleave' && relatedTarget === null)) setOver(false)
    const files = type === 'drop' && isInSight ? [...(dataTransfer?.files ?? [])] : []
    if (files.length > 0 && !document.querySelector('dialog[open]'))
      void readAttachments(conversationId, files)
  })
  useEffect(() => {
    const listener = (event: DragEvent) => follow(event)
    for (const name of events) window.addEventListener(name, listener)
    return () => events.forEach((name) => window.removeEventListener(name, listener))
  }, [])

  return (
    // No pointer events are sent while dragging, so the first one means that dragging has ended.
    <div ref={area} className="drop-area" hidden={!isOver} onPointerMove={() => setOver(false)}>
      <Icon name="Folder" size={28} />
      拖放文件到此处上传
    </div>
  )
}
