import { useState, type FocusEvent } from 'react'
import type { ConversationSummary } from '../../../shared/conversation'
import { Button, IconButton } from '../controls/Button'
import { ListRow } from '../controls/ListRow'
import { Spinner } from '../controls/Spinner'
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
        className="conversation-question"
        role="alertdialog"
        aria-label={`删除对话“${title}”？`}
        onBlur={cancelOnLeaving}
        onKeyDown={(event) => event.key === 'Escape' && setAsking(false)}
      >
        <span>删除这个对话？</span>
        <Button kind="quiet" onClick={() => setAsking(false)}>
          取消
        </Button>
        <Button kind="quiet" isDanger autoFocus onClick={onDelete}>
          删除
        </Button>
      </div>
    )
  }
  return (
    <ListRow
      label={title}
      title={[title, workspaceName, preview].filter(Boolean).join('\n')}
      isCurrent={isActive}
      onOpen={onOpen}
    >
      {work === 'running' && <Spinner title="正在进行" />}
      {work === 'waiting' && <i className="conversation-waiting" title="等你回答" />}
      <IconButton icon="Trash2" size={14} label="删除对话" onClick={() => setAsking(true)} />
    </ListRow>
  )
}
