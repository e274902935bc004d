/*
 * Lists what is attached to the unsent message, with buttons to remove one file or all of them.
 * The list comes from the attachment state by conversation id, and removals go back there as
 * functions from the old list to the new one, so nothing is copied into the component. In the
 * "chat" mode it also names the files that can't be read without tools and offers to switch to
 * "craft".
 */
import type { ChatAttachment, ConversationSettings } from '../../../../../shared/conversation'
import { isReadableDocument } from '../../../../../shared/isReadableDocument'
import { Icon } from '../../../../theme/Icon'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { FileIcon } from '../../../controls/files/FileIcon'
import { formatFileSize } from '../../../../../shared/text/formatFileSize'
import { chooseMode } from '../chatModes'
import { changeAttachments, useAttachments } from '../../state/attachments'
import './attachmentBar.css'

/** Shows the attachments of the next message. */
export function AttachmentBar({ conversation: { id, mode } }: { conversation: ConversationSettings }) {
  const attachments = useAttachments(id)
  // The hook above has to run on every render, so this return must stay below it.
  if (attachments.length === 0) return null
  const heading = `已附加 ${attachments.length} 个文件`
  // Compares objects, not names, so of two attached files with the same name only the clicked one
  // goes.
  const drop = (dropped: ChatAttachment) =>
    changeAttachments(id, (attached) => attached.filter((each) => each !== dropped))
  // Files kept as bytes count as unread here unless they are readable documents; in the other
  // modes the list stays empty and the hint is hidden.
  const unread = mode === 'chat' ? attachments.filter(isUnread) : []
  return (
    <section className="attachment-bar" aria-label={heading}>
      <header>
        <Icon name="Paperclip" size={13} />
        <span>{heading}</span>
        <Button kind="quiet" title="移除全部附件" onClick={() => changeAttachments(id, () => [])}>
          全部清除
        </Button>
      </header>
      <ul>
        {attachments.map((attachment) => (
          <Chip key={attachment.id} attachment={attachment} onRemove={() => drop(attachment)} />
        ))}
      </ul>
      {unread.length > 0 && (
        <p>
          <span>「对话」只看得到名字：{unread.map(({ name }) => name).join('、')}</span>
          <Button kind="quiet" onClick={() => chooseMode(id, 'craft')}>
            换成「智能体」来读
          </Button>
        </p>
      )}
    </section>
  )
}

/** Returns whether the file can't be read without tools. */
const isUnread = ({ name, base64 }: ChatAttachment) => Boolean(base64) && !isReadableDocument(name)

function Chip({ attachment, onRemove }: { attachment: ChatAttachment; onRemove(): void }) {
  const { name, type, content, size } = attachment
  // A size of 0 gives an empty text, which leaves out both the brackets in the title and the small
  // label.
  const sizeText = size > 0 ? formatFileSize(size) : ''
  return (
    <li className="attachment-chip" title={sizeText ? `${name}（${sizeText}）` : name}>
      {type === 'image' && content ? <img src={content} alt="" /> : <FileIcon name={name} size={16} />}
      <span>
        {name}
        {sizeText && <small>{sizeText}</small>}
      </span>
      <IconButton icon="X" label={`移除 ${name}`} title="移除" size={11} onClick={onRemove} />
    </li>
  )
}
