/*
 * Draws one conversation as a list row with its state and the time of its last activity. The
 * caller chooses the icon, label and delete button, and the data shared between rows comes from
 * conversations. A state in runStates takes precedence over the taskStatus saved with the
 * conversation.
 */
import type { ReactNode } from 'react'
import type { ConversationSummary } from '../../../shared/conversation'
import type { IconName } from '../../theme/icons'
import { ListRow } from '../controls/lists/ListRow'
import { formatRelativeTime } from '../controls/times/relativeTime'
import { RunStateBadge } from '../controls/conversations/RunStateBadge'
import type { Conversations } from './useConversations'

interface ConversationRowProps {
  conversation: ConversationSummary
  conversations: Conversations
  icon: IconName
  label: ReactNode
  onOpen(): void
  /** The button that deletes the conversation. */
  children: ReactNode
}

export function ConversationRow(props: ConversationRowProps) {
  const { conversation, conversations, icon, label, onOpen, children } = props
  const { id, title, preview, lastActivityAt, taskStatus } = conversation
  // Sidebar sets shownId to null outside the chat view, so no row is marked then. Rows other than
  // the shown one leave the Tab order and are reached with the arrow keys.
  const { shownId, runStates, now, open } = conversations
  return (
    <ListRow
      icon={icon}
      label={label}
      title={`${title}\n${preview}`}
      isCurrent={id === shownId}
      tabIndex={id === shownId ? undefined : -1}
      onOpen={() => {
        // Selects the conversation first, then lets the caller bring the chat into view.
        open(id)
        onOpen()
      }}
    >
      <RunStateBadge state={runStates[id] ?? taskStatus} />
      <time>{formatRelativeTime(lastActivityAt, now)}</time>
      {children}
    </ListRow>
  )
}
