/*
 * Renders one folder as a row with its conversations nested below, and offers to start a chat
 * there, delete the folder or fold it up. The data comes ready-made in the group; the only state
 * kept here is whether the block is expanded. Deleting reaches both sources that a group is built
 * from, the recent folders and the conversations, and then tells the parent. Each nested row can
 * also delete its own conversation.
 */
import { useState } from 'react'
import { sendPageEvent } from '../../pageEvents'
import { IconButton } from '../controls/buttons/Button'
import { ListRow } from '../controls/lists/ListRow'
import { formatWorkspaceGroupTime } from '../controls/times/relativeTime'
import type { WorkspaceGroup } from './conversationLists'
import { ConversationRow } from './ConversationRow'
import { DeleteButton } from './DeleteButton'
import { GrowingList } from '../controls/lists/GrowingList'
import { MarqueeText } from './MarqueeText'
import { RunStateBadge } from '../controls/conversations/RunStateBadge'
import type { Conversations } from './useConversations'
import { urgentState } from '../controls/conversations/useRunStates'

interface WorkspaceRowsProps {
  group: WorkspaceGroup
  conversations: Conversations
  onShowChat(): void
  onOpen(): void
  onForget(): void
}

/** A folder with its conversations under it. */
export function WorkspaceRows({ group, conversations, onShowChat, onOpen, onForget }: WorkspaceRowsProps) {
  const { path, name, time, conversations: own } = group
  // WorkspaceList renders these rows only while its section is open, so closing the section drops
  // this state and each folder starts expanded again.
  const [isOpen, setOpen] = useState(true)
  // Unlike a click on the row, which calls onOpen, this shows the chat and then sends an event
  // with the folder's path and name.
  const begin = () => {
    onShowChat()
    sendPageEvent('menu:file:new-chat', { path, name })
  }
  // Both removals are needed: byWorkspace makes a group from a recent entry or from a
  // conversation, so either one left behind would bring the folder back.
  const remove = async () => {
    // A rejected call is ignored here so that the conversations are still deleted.
    await hostApi.workspace.removeRecent(path).catch(() => {})
    // For a folder without conversations this passes no ids, and nothing is deleted.
    await conversations.remove(...own.map(({ id }) => id))
    onForget()
  }
  return (
    <>
      <ListRow
        icon="Folder"
        label={<MarqueeText text={name} />}
        detail={own.length > 0 ? String(own.length) : undefined}
        title={path}
        onOpen={onOpen}
      >
        {!isOpen && <RunStateBadge state={urgentState(own, conversations.runStates)} />}
        <time>{formatWorkspaceGroupTime(time, conversations.now)}</time>
        <IconButton icon="Plus" size={14} label="在该工作空间新建任务" onClick={begin} />
        <DeleteButton
          label="删除工作空间"
          title="确认删除"
          message={
            own.length > 0
              ? `删除工作空间 "${name}" 及其下 ${own.length} 个任务？文件夹里的文件会留下。`
              : `从列表中移除 "${name}"？`
          }
          onDelete={() => void remove()}
        />
        <IconButton
          icon={isOpen ? 'ChevronDown' : 'ChevronRight'}
          size={14}
          label={isOpen ? '收起' : '展开'}
          aria-expanded={isOpen}
          disabled={own.length === 0}
          onClick={() => setOpen(!isOpen)}
        />
      </ListRow>
      {isOpen && own.length > 0 && (
        <div className="sidebar-rows">
          <GrowingList
            items={own}
            renderItem={(conversation) => (
              <ConversationRow
                key={conversation.id}
                conversation={conversation}
                conversations={conversations}
                icon="MessageSquare"
                label={<MarqueeText text={conversation.title} />}
                onOpen={onShowChat}
              >
                <DeleteButton
                  label="删除对话"
                  title="确认删除"
                  message={`删除对话 "${conversation.title}"？`}
                  onDelete={() => void conversations.remove(conversation.id)}
                />
              </ConversationRow>
            )}
          />
        </div>
      )}
    </>
  )
}
