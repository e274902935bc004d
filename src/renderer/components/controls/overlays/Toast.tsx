import { createPortal } from 'react-dom'
import { create } from 'zustand'
import { IconButton } from '../buttons/Button'
import '../notice.css'

const SHOWN_MS = 3000
/** Long messages are shown longer. */
const SHOWN_MS_PER_LETTER = 100

const useToast = create<{ text?: string }>()(() => ({}))

/** Shows a short message at the top of the window. It replaces the last one. */
export function showToast(text: string): void {
  const toast = { text }
  useToast.setState(toast, true)
  const shownMs = Math.max(SHOWN_MS, text.length * SHOWN_MS_PER_LETTER)
  setTimeout(() => useToast.getState() === toast && useToast.setState({}, true), shownMs)
}

/** Longer messages are shown at the bottom of the window. */
const MAX_SHORT_LENGTH = 40

/**
 * Shows the current message. Must be rendered once per page. A long message has its own area at the bottom,
 * where it covers nothing.
 */
export function Toast() {
  const { text } = useToast()
  if (!text) return null
  if (text.length <= MAX_SHORT_LENGTH)
    return (
      <div className="app-toast" role="status" popover="manual" ref={putOnTop}>
        {text}
      </div>
    )
  return createPortal(
    <div className="app-toast" data-long role="status">
      <p>{text}</p>
      <IconButton icon="X" label="关闭" onClick={() => useToast.setState({}, true)} />
    </div>,
    document.body,
  )
}

/** Shows the message above dialogs too. */
const putOnTop = (element: HTMLElement | null) => element?.showPopover()
