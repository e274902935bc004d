import { useState, type KeyboardEvent, type MouseEvent, type WheelEvent } from 'react'
import type { PreviewInput as Input, PreviewPicker } from '../../../../../shared/hostApi/preview'
import { copyToClipboard } from '../../../controls/buttons/copyToClipboard'
import { PagePicker } from './PagePicker'

const send = (input: Input) => hostApi.previewBrowser.input(input)

/** Lies over the picture of a page and hands on what is done there. As a text field it also takes what input methods write. */
export function PreviewInput() {
  const [picker, setPicker] = useState<PreviewPicker>()
  const openPicker = async (answer: ReturnType<typeof send> | undefined) => {
    const pressed = await answer
    if (pressed && navigator.userActivation.isActive) setPicker(pressed) // else it is too long ago
  }
  return (
    <>
      <textarea
        aria-label="网页内容"
        spellCheck={false}
        onMouseMove={(event) => void sendMouse('move', event)}
        onMouseDown={(event) => {
          event.preventDefault() // nothing is marked here
          event.currentTarget.focus()
          void sendMouse('down', event)
        }}
        onMouseUp={(event) => void openPicker(sendMouse('up', event))}
        onContextMenu={(event) => event.preventDefault()}
        onWheel={(event) => {
          const { deltaX, deltaY } = event
          void send({ kind: 'wheel', ...placeOf(event), deltaX, deltaY })
        }}
        onKeyDown={(event) => void sendKey('down', event)}
        onKeyUp={(event) => void openPicker(sendKey('up', event))}
        onInput={({ currentTarget, nativeEvent }) => {
          if (!nativeEvent.isComposing) sendText(currentTarget)
        }}
        onCompositionEnd={({ currentTarget }) => sendText(currentTarget)}
      />
      {picker && <PagePicker picker={picker} />}
    </>
  )
}

const buttons = ['left', 'middle', 'right'] as const

function sendMouse(type: 'move' | 'down' | 'up', event: MouseEvent<HTMLElement>) {
  const held = event.buttons & 1 ? 'left' : undefined
  const button = type === 'move' ? held : buttons[event.button]
  const clicks = type === 'move' ? 0 : event.detail
  return send({ kind: 'mouse', type, ...placeOf(event), button, clicks, held: heldKeys(event) })
}

/** In the page's own pixels, whatever the zoom of this one. */
function placeOf({ currentTarget, clientX, clientY }: MouseEvent<HTMLElement> | WheelEvent<HTMLElement>) {
  const { left, top, width, height } = currentTarget.getBoundingClientRect()
  return {
    x: ((clientX - left) * currentTarget.clientWidth) / width,
    y: ((clientY - top) * currentTarget.clientHeight) / height,
  }
}

/** What edits a text is the page's, also with Ctrl. Other keys with Ctrl are this window's; Shift and Tab lead out of the page. */
function sendKey(type: 'down' | 'up', event: KeyboardEvent<HTMLElement>) {
  const { key, code, keyCode, shiftKey, ctrlKey, metaKey, altKey, nativeEvent } = event
  if (nativeEvent.isComposing || altKey || (shiftKey && key === 'Tab')) return
  if (key === 'Process' || key === 'Dead' || key === 'Unidentified') return // an input method begins
  const isWithCtrl = ctrlKey || metaKey
  if (isWithCtrl && type === 'down' && /^[cx]$/i.test(key)) return void copyFromPage(key)
  const command = isWithCtrl ? commandOf(key, shiftKey) : undefined
  if (isWithCtrl && !command && !/^(?:Arrow|Home$|End$|Backspace$|Delete$)/.test(key)) return
  event.preventDefault()
  const text = key === 'Enter' ? '\r' : key.length === 1 && !isWithCtrl ? key : undefined
  return send({ kind: 'key', type, key, code, keyCode, text, held: heldKeys(event), command })
}

function commandOf(key: string, withShift: boolean) {
  if (/^y$/i.test(key) || (withShift && /^z$/i.test(key))) return 'redo'
  return ({ a: 'selectAll', z: 'undo' } as const)[key.toLowerCase()]
}

const heldKeys = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey)

/** The page is elsewhere, and so is its clipboard. */
async function copyFromPage(key: string): Promise<void> {
  const text = await hostApi.previewBrowser.selectedText()
  if (!text || !(await copyToClipboard(text)) || /c/i.test(key)) return
  void send({ kind: 'key', type: 'down', key: 'Delete', code: 'Delete', keyCode: 46, held: 0 })
}

function sendText(field: HTMLTextAreaElement): void {
  if (field.value) void send({ kind: 'text', text: field.value })
  field.value = ''
}
