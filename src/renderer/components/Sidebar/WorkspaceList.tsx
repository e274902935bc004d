import { useMemo, useState } from 'react'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { sendPageEvent } from '../../pageEvents'
import { useRecentWorkspaces } from '../../stores/useRecentWorkspaces'
import { IconButton } from '../controls/Button'
import { ListRow } from '../controls/ListRow'
import { byWorkspace, type WorkspaceGroup } from './conversationLists'
import { ConversationRow } from './ConversationRow'
import { DeleteButton } from './DeleteButton'
import { GrowingList } from './GrowingList'
import { MarqueeText } from './MarqueeText'
import { formatWorkspaceGroupTime } from './relativeTime'
import { RunStateBadge } from './RunStateBadge'
import type { Conversations } from './useConversations'
import { urgentState } from './useRunStates'

interface WorkspaceListProps {
  conversations: Conversations
  isCurrent: boolean
  isOpen: boolean
  onToggle(): void
  onShowChat(): void
  /** Has the chat work in that folder. */
  onOpenFolder(folder: Workspace): void
  onForgetFolder(path: string): void
}

/** The folders that the user works in, each with its conversations. */
export function WorkspaceList(props: WorkspaceListProps) {
  const { conversations, isCurrent, isOpen, onToggle, onShowChat, onOpenFolder, onForgetFolder } = props
  const { summaries, runStates } = conversations
  const recent = useRecentWorkspaces()
  const groups = useMemo(() => byWorkspace(summaries ?? [], recent), [summaries, recent])
  const browse = async () => {
    const folder = await hostApi.workspace.openFolder()
    if (folder) onOpenFolder(folder)
  }
  return (
    <section>
      <ListRow
        icon="Folder"
        label="工作空间"
        isCurrent={isCurrent && !isOpen}
        isExpanded={isOpen}
        onOpen={onToggle}
      >
        {!isOpen && (
          <RunStateBadge
            state={urgentState(
              groups.flatMap((group) => group.conversations),
              runStates,
            )}
          />
        )}
        <IconButton icon="Plus" size={14} label="打开文件夹" onClick={() => void browse()} />
      </ListRow>
      {isOpen && summaries && (
        <div className="sidebar-rows">
          {groups.length === 0 && <p>暂无工作空间</p>}
          {groups.map((group) => (
            <Group
              key={group.path}
              group={group}
              conversations={conversations}
              onShowChat={onShowChat}
              onOpen={() => onOpenFolder({ path: group.path, name: group.name })}
              onForget={() => onForgetFolder(group.path)}
            />
          ))}
        </div>
      )}
    </section>
  )
}

interface GroupProps {
  group: WorkspaceGroup
  conversations: Conversations
  onShowChat(): void
  onOpen(): void
  onForget(): void
}

function Group({ group, conversations, onShowChat, onOpen, onForget }: GroupProps) {
  const { path, name, time, conversations: own } = group
  const [isOpen, setOpen] = useState(true)
  const begin = () => {
    onShowChat()
    sendPageEvent('menu:file:new-chat', { path, name })
  }
  const remove = async () => {
    await hostApi.workspace.removeRecent(path).catch(() => {})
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
              ? `删除工作空间 "${name}" 及其下 ${own.length} 个任务？`
              : `从列表中移除 "${name}"？`
          }
          onDelete={() => void remove()}
        />
        {own.length > 0 && (
          <IconButton
            className="list-row-toggle"
            icon={isOpen ? 'ChevronDown' : 'ChevronRight'}
            size={14}
            label={isOpen ? '收起' : '展开'}
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          />
        )}
      </ListRow>
      {isOpen && own.length > 0 && (
        <div className="sidebar-rows">
          <GrowingList>
            {own.map((conversation) => (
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
            ))}
          </GrowingList>
        </div>
      )}
    </>
  )
}
