import { create } from 'zustand'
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

/** Stands once in the page. */
export function Toast() {
  const { text } = useToast()
  if (!text) return null
  return (
    <div className="app-toast" role="status" popover="manual" ref={putOnTop}>
      {text}
    </div>
  )
}

/** Above dialogs, too. */
const putOnTop = (element: HTMLElement | null) => element?.showPopover()
