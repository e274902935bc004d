import { useState, type KeyboardEvent, type MouseEvent, type WheelEvent } from 'react'
import type { PreviewInput as Input, PreviewPicker } from '../../../../../shared/hostApi/preview'
import { copyToClipboard } from '../../../controls/buttons/copyToClipboard'
import { PagePicker } from './PagePicker'

const send = (input: Input) => hostApi.previewBrowser.input(input)

/**
 * Covers the picture of the previewed page and forwards mouse and keyboard input to it. It is a text field, so that
 * input methods work.
 */
export function PreviewInput() {
  const [picker, setPicker] = useState<PreviewPicker>()
  const openPicker = async (answer: ReturnType<typeof send> | undefined) => {
    const pressed = await answer
    // Browsers open a picker only shortly after a click.
    if (pressed && navigator.userActivation.isActive) setPicker(pressed)
  }
  return (
    <>
      <textarea
        aria-label="网页内容"
        spellCheck={false}
        onMouseMove={(event) => void sendMouse('move', event)}
        onMouseDown={(event) => {
          event.preventDefault() // prevents selecting text in this window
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

/** Converts the pointer's position to pixels of the previewed page. */
function placeOf({ currentTarget, clientX, clientY }: MouseEvent<HTMLElement> | WheelEvent<HTMLElement>) {
  const { left, top, width, height } = currentTarget.getBoundingClientRect()
  return {
    x: ((clientX - left) * currentTarget.clientWidth) / width,
    y: ((clientY - top) * currentTarget.clientHeight) / height,
  }
}

/**
 * Forwards editing keys to the page, also with Ctrl. Other Ctrl shortcuts belong to this window; Shift+Tab moves the
 * focus out of the page.
 */
function sendKey(type: 'down' | 'up', event: KeyboardEvent<HTMLElement>) {
  const { key, code, keyCode, shiftKey, ctrlKey, metaKey, altKey, nativeEvent } = event
  if (nativeEvent.isComposing || altKey || (shiftKey && key === 'Tab')) return
  if (key === 'Process' || key === 'Dead' || key === 'Unidentified') return // an input method is active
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

/** Copies the page's selected text to the user's clipboard, which the previewed page can't access. */
async function copyFromPage(key: string): Promise<void> {
  const text = await hostApi.previewBrowser.selectedText()
  if (!text || !(await copyToClipboard(text)) || /c/i.test(key)) return
  void send({ kind: 'key', type: 'down', key: 'Delete', code: 'Delete', keyCode: 46, held: 0 })
}

function sendText(field: HTMLTextAreaElement): void {
  if (field.value) void send({ kind: 'text', text: field.value })
  field.value = ''
}
