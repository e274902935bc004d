/*
 * Switches between a heading and a text field, depending on whether there is a text being edited.
 * Enter and leaving the field save, Escape discards.
 */
import { useState, type KeyboardEvent } from 'react'
import type { ConversationPart } from '../../../../shared/conversation'
import { changeConversation } from '../../../stores/conversations/conversationStore'
import { IconButton } from '../../controls/buttons/Button'
import { isComposing } from '../../controls/isComposing'

/** The conversation's title, which can be edited in place. */
export function Title({ conversation: { id, title } }: { conversation: ConversationPart }) {
  // Undefined means not editing. An empty string is a valid state of the field, so the check must
  // not be for falsiness.
  const [text, setText] = useState<string>()
  if (text === undefined)
    return (
      <div className="chat-title">
        <h1 title={title}>{title}</h1>
        <IconButton icon="Pencil" size={13} label="编辑标题" title="重命名" onClick={() => setText(title)} />
      </div>
    )

  const commit = () => {
    // " Shop " is saved as "Shop". A blank or unchanged title is not saved, and the old one
    // reappears.
    const next = text.trim()
    if (next && next !== title) changeConversation(id, (conversation) => ({ ...conversation, title: next }))
    setText(undefined)
  }
  const onKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and must not end the
    // editing.
    if (isComposing(event)) return
    if (event.key === 'Enter') commit()
    if (event.key === 'Escape') setText(undefined)
  }
  return (
    <div className="chat-title">
      <input
        autoFocus
        aria-label="标题"
        maxLength={200}
        value={text}
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => setText(target.value)}
        onBlur={commit}
        onKeyDown={onKey}
      />
    </div>
  )
}
