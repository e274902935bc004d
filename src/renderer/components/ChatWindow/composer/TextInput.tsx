/*
 * Draws the message field and keeps its text in the chat store as the conversation's draft, so the
 * component holds no copy of it. A change compares the last characters of the old and new text to
 * open or close a picker, then stores the new text. Key presses are first mapped to an action, and
 * the browser's own handling is stopped only when there is one.
 */
import { useEffect, type ClipboardEvent, type KeyboardEvent, type RefObject } from 'react'
import { setDraft, useChatStore } from '../state/chatStore'
import { isComposing } from '../../controls/isComposing'
import { beginComposition, endComposition } from '../state/composition'
import { readAttachments } from './attachments/readAttachments'

const MAX_CHARACTERS = 100_000

export type Picker = 'references' | 'skills'
/** Characters that open a picker when they are typed at the end. */
const triggers: Record<string, Picker> = { '@': 'references', '/': 'skills' }

interface TextInputProps {
  ref: RefObject<HTMLTextAreaElement | null>
  conversationId: string
  placeholder: string
  picker: Picker | undefined
  onPicker(picker: Picker | undefined): void
  onSend(): void
}

export function TextInput({ ref, conversationId, placeholder, picker, onPicker, onSend }: TextInputProps) {
  const text = useChatStore(({ drafts }) => drafts[conversationId] ?? '')

  useEffect(() => endComposition, []) // the field may be removed while an input method is active

  const change = (next: string) => {
    const [was, is] = [triggers[text.slice(-1)], triggers[next.slice(-1)]]
    if (was !== is && (is || picker === was)) onPicker(is)
    setDraft(conversationId, next)
  }
  const press = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // While an input method is composing, Enter confirms its suggestion and must not send the
    // message.
    if (isComposing(event)) return
    const act = actionOf(event)
    if (!act) return
    event.preventDefault()
    act()
  }
  const actionOf = ({ key, shiftKey }: KeyboardEvent): (() => void) | undefined => {
    // With nothing but "@" in the field, Enter moves into the picker; with "hi @" it sends.
    const onlyOpensPicker = picker !== undefined && triggers[text.trim()] === picker
    if (picker && (key === 'ArrowDown' || (key === 'Enter' && onlyOpensPicker))) return goToPicker
    if (key === 'Enter' && !shiftKey) return onSend
    if (key === 'Escape' && picker) return () => onPicker(undefined)
    return undefined
  }
  const paste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData.getData('text/plain')
    // Office programs add a picture of the copied text to the clipboard, and file managers add the file's name.
    const images = [...event.clipboardData.files].filter(
      ({ type, name }) => type.startsWith('image/') && (!pasted || pasted.includes(name)),
    )
    // With 99,990 characters in the field, pasting 20 makes 100,010, so the pasted text becomes a
    // file. `maxLength` would cut it off otherwise.
    const isLong = text.length + pasted.length > MAX_CHARACTERS
    if (!isLong && images.length === 0) return
    event.preventDefault()
    void readAttachments(conversationId, isLong ? [new File([pasted], '粘贴的文本.txt')] : images)
  }
  return (
    <textarea
      ref={ref}
      autoFocus
      rows={1}
      value={text}
      maxLength={MAX_CHARACTERS}
      aria-label="消息"
      placeholder={placeholder}
      onChange={(event) => change(event.target.value)}
      onCompositionStart={beginComposition}
      onCompositionEnd={endComposition}
      onKeyDown={press}
      onPaste={paste}
    />
  )
}

const goToPicker = () => document.querySelector<HTMLElement>('.picker button:enabled')?.focus()
