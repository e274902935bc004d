import { createPortal } from 'react-dom'
import { create } from 'zustand'
import { IconButton } from '../buttons/Button'
import '../notice.css'

const SHOWN_MS = 3000
/** What takes longer to read stays longer. */
const SHOWN_MS_PER_LETTER = 100

const useToast = create<{ text?: string }>()(() => ({}))

/** A few words at the head of the window, away from where one types; a new one takes the place of the last. */
export function showToast(text: string): void {
  const mine = { text }
  useToast.setState(mine, true)
  const shownMs = Math.max(SHOWN_MS, text.length * SHOWN_MS_PER_LETTER)
  setTimeout(() => useToast.getState() === mine && useToast.setState({}, true), shownMs)
}

/** Longer messages take time to read: they are shown at the foot of the window. */
const LONGEST_GLANCE = 40

/** Stands once in the page. A long message has a place of its own at the foot of the window, where it covers nothing. */
export function Toast() {
  const { text } = useToast()
  if (!text) return null
  if (text.length <= LONGEST_GLANCE)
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

/** Above dialogs, too. */
const putOnTop = (element: HTMLElement | null) => element?.showPopover()
