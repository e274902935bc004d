/*
 * Renders one message that the user sent, and swaps its text for an editor while it is being
 * edited. Which message is edited, and the text typed so far, live in the shared `useEditing`
 * store instead of the components, so only one message is in edit mode at a time.
 * `startEditMessage` fills that store, typing updates its `text`, and cancelling or a completed
 * save resets it. If later messages must be removed and the user is asked first, the editor stays
 * open until that is confirmed.
 */
import { isComposing } from '../../../controls/isComposing'
import type { KeyboardEvent } from 'react'
import type { ChatAttachment, ChatMessage } from '../../../../../shared/conversation'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { FileIcon } from '../../../controls/files/FileIcon'
import { useChatStore } from '../../state/chatStore'
import { formatFileSize } from '../../../../../shared/text/formatFileSize'
import { answerLastMessage } from '../../sending/sendMessage'
import { copyMessage } from './actions/copyMessage'
import { cancelEditMessage, saveEditedMessage, startEditMessage, useEditing } from './actions/editMessage'
import { revertToMessage } from './actions/revertToMessage'

/** A message of the user with its attachments. */
export function UserMessage({ message, isLast }: { message: ChatMessage; isLast: boolean }) {
  const { id, content, referencedFiles = [], files = [] } = message
  // Selects a boolean, so typing, which changes `text` in the same store, doesn't re-render each
  // message through this hook.
  const isEditing = useEditing(({ messageId }) => messageId === id)
  return (
    <div className="user-message">
      {referencedFiles.length > 0 && (
        <ul className="message-references">
          {referencedFiles.map((name, at) => (
            <li key={at} title={name}>
              @ {name}
            </li>
          ))}
        </ul>
      )}
      {files.length > 0 && (
        <ul className="message-files">
          {files.map((file) => (
            <Attachment key={file.id} file={file} />
          ))}
        </ul>
      )}
      {isEditing ? <MessageEditor id={id} /> : <p>{content}</p>}
      {!isEditing && <UserMessageActions message={message} isLast={isLast} />}
    </div>
  )
}

/**
 * An image without content falls back to the file icon, and a size of 0 isn't shown.
 */
const Attachment = ({ file: { name, type, content, size } }: { file: ChatAttachment }) => (
  <li title={name}>
    {type === 'image' && content ? <img src={content} alt="" /> : <FileIcon name={name} size={18} />}
    <span>{name}</span>
    {size > 0 && <small>{formatFileSize(size)}</small>}
  </li>
)

/**
 * A message without text, such as one with attachments alone, can't be copied, edited or withdrawn
 * here.
 */
function UserMessageActions({ message, isLast }: { message: ChatMessage; isLast: boolean }) {
  const { content, timestamp } = message
  const at = new Date(timestamp)
  return (
    <footer className="message-actions">
      {content && (
        <>
          <IconButton icon="ClipboardList" size={14} label="复制" onClick={() => copyMessage(content)} />
          <IconButton icon="Pencil" size={14} label="编辑" onClick={() => startEditMessage(message)} />
          <IconButton icon="Delete" size={14} label="撤回" onClick={() => revertToMessage(message)} />
        </>
      )}
      {isLast && (
        <Button kind="quiet" onClick={() => answerLastMessage(useChatStore.getState().activeId)}>
          发送
        </Button>
      )}
      <time title={at.toLocaleString('zh-CN')}>
        {at.toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit' })}
      </time>
    </footer>
  )
}

function MessageEditor({ id }: { id: string }) {
  const text = useEditing(({ text }) => text)
  const save = () => saveEditedMessage(id, text)
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and must neither save nor
    // cancel.
    if (isComposing(event)) return
    if (event.key === 'Escape') return cancelEditMessage()
    if (event.key !== 'Enter' || event.shiftKey) return
    // Keeps the browser from adding a line break for the Enter that saves. Enter bypasses the
    // disabled button, but `saveEditedMessage` ignores blank text itself.
    event.preventDefault()
    save()
  }
  return (
    <div className="message-editor">
      <textarea
        ref={beginAtEnd}
        aria-label="修改消息"
        rows={2}
        value={text}
        onChange={({ target }) => useEditing.setState({ text: target.value })}
        onKeyDown={onKeyDown}
      />
      <footer>
        <small>Enter 保存 · Shift+Enter 换行 · Esc 取消</small>
        <Button icon="X" onClick={cancelEditMessage}>
          取消
        </Button>
        <Button kind="primary" icon="Check" disabled={!text.trim()} onClick={save}>
          保存
        </Button>
      </footer>
    </div>
  )
}

/**
 * Being defined outside the component, this ref keeps its identity, so React calls it when the
 * field appears and, with null, when it goes, but not on each render. `startEditMessage` replaces
 * the whole state, which clears `isBegun` and lets the next edit take the focus again.
 */
function beginAtEnd(field: HTMLTextAreaElement | null): void {
  if (!field || useEditing.getState().isBegun) return
  field.focus()
  field.setSelectionRange(field.value.length, field.value.length)
  useEditing.setState({ isBegun: true })
}
