import { useState, type FocusEvent } from 'react'
import type { ConversationSummary } from '../../stores/conversations'
import { Icon } from '../../theme/Icon'
import type { Work } from './useWork'

interface ConversationRowProps {
  conversation: ConversationSummary
  isActive: boolean
  work?: Work
  onOpen(): void
  onDelete(): void
}

/** Asks in its own place before it deletes. */
export function ConversationRow({ conversation, isActive, work, onOpen, onDelete }: ConversationRowProps) {
  const [isAsking, setAsking] = useState(false)
  const { title, preview, workspaceName } = conversation
  if (isAsking) {
    const cancelOnLeaving = (event: FocusEvent) => {
      if (!event.currentTarget.contains(event.relatedTarget)) setAsking(false)
    }
    return (
      <div
        className="conversation-row conversation-question"
        role="alertdialog"
        aria-label={`删除对话“${title}”？`}
        onBlur={cancelOnLeaving}
        onKeyDown={(event) => event.key === 'Escape' && setAsking(false)}
      >
        <span>删除这个对话？</span>
        <button type="button" onClick={() => setAsking(false)}>
          取消
        </button>
        <button type="button" className="danger" autoFocus onClick={onDelete}>
          删除
        </button>
      </div>
    )
  }
  return (
    <div className="conversation-row" aria-current={isActive}>
      <button
        type="button"
        className="conversation-open"
        title={[title, workspaceName, preview].filter(Boolean).join('\n')}
        onClick={onOpen}
      >
        {title}
      </button>
      {work && (
        <span
          className="conversation-work"
          data-work={work}
          title={work === 'waiting' ? '等你回答' : '正在进行'}
        />
      )}
      <button type="button" className="conversation-delete" title="删除对话" onClick={() => setAsking(true)}>
        <Icon name="Trash2" size={14} />
      </button>
    </div>
  )
}
