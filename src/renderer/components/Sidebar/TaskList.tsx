/*
 * Shows the conversations without a workspace in a section that can be folded, with everything
 * after the first 20 behind a second button. Opening and deleting go through the shared
 * conversations object, and only the choice to see older ones is local. The button that clears
 * everything reaches further than this list: its question counts the conversations in workspaces
 * too, but not the active one.
 */
import { useMemo, useState } from 'react'
import { modeIconOf } from '../controls/conversations/modeIconOf'
import { ListRow } from '../controls/lists/ListRow'
import { withoutWorkspace } from './conversationLists'
import { ConversationRow } from './ConversationRow'
import { DeleteButton } from './DeleteButton'
import { GrowingList } from '../controls/lists/GrowingList'
import { RunStateBadge } from '../controls/conversations/RunStateBadge'
import type { Conversations } from './useConversations'
import { urgentState } from '../controls/conversations/useRunStates'

const NEWEST = 20

interface TaskListProps {
  conversations: Conversations
  isCurrent: boolean
  isOpen: boolean
  onToggle(): void
  onShowChat(): void
}

/** The conversations without a folder. Older ones are hidden at first. */
export function TaskList({ conversations, isCurrent, isOpen, onToggle, onShowChat }: TaskListProps) {
  const { summaries, activeId, runStates, remove, removeAll } = conversations
  // Belongs to the component and not to the open section, so folding the section and opening it
  // again keeps the older ones visible.
  const [hasOlder, setOlder] = useState(false)
  // Empty while the summaries load; the open section waits for them, so it doesn't claim too early
  // that there are no tasks. The badge on the folded section takes its state from this full list,
  // so older tasks that are hidden count as well.
  const all = useMemo(() => withoutWorkspace(summaries ?? []), [summaries])
  // Counts across all conversations: with 5 of them, 2 in workspaces and one active, this is 4. If
  // the active one isn't among the summaries it equals the total, and the question then says that
  // all are deleted. At 0 the button isn't drawn.
  const others = summaries?.filter(({ id }) => id !== activeId).length ?? 0
  // Takes the front of the list, so it relies on withoutWorkspace putting the newest first. With
  // 26 tasks, 20 are shown and the button below offers the other 6. The number in the heading is
  // the length of this part, so it grows from 20 to 26.
  const shown = hasOlder ? all : all.slice(0, NEWEST)
  return (
    <section>
      <ListRow
        icon="ClipboardList"
        label="任务列表"
        detail={shown.length > 0 ? String(shown.length) : undefined}
        isCurrent={isCurrent && !isOpen}
        isExpanded={isOpen}
        onOpen={onToggle}
      >
        {!isOpen && <RunStateBadge state={urgentState(all, runStates)} />}
      </ListRow>
      {isOpen && summaries && (
        <div className="sidebar-rows">
          {all.length === 0 && <p>{summaries.length === 0 ? '暂无任务' : '任务都在下面的工作空间里'}</p>}
          <GrowingList
            items={shown}
            renderItem={(conversation) => (
              <ConversationRow
                key={conversation.id}
                conversation={conversation}
                conversations={conversations}
                icon={modeIconOf(conversation.mode)}
                label={conversation.title}
                onOpen={onShowChat}
              >
                <DeleteButton
                  label="删除对话"
                  title="确认删除?"
                  confirmLabel="确认"
                  onDelete={() => void remove(conversation.id)}
                />
              </ConversationRow>
            )}
          />
          {all.length > NEWEST && (
            <ListRow
              label={hasOlder ? '收起更早的任务' : `更早的 ${all.length - NEWEST} 个任务`}
              isExpanded={hasOlder}
              onOpen={() => setOlder(!hasOlder)}
            />
          )}
          {all.length > 0 && others > 0 && (
            <DeleteButton
              isText
              label="清除所有任务"
              title="确认删除"
              message={questionFor(others, summaries.length)}
              onDelete={() => void removeAll()}
            />
          )}
        </div>
      )}
    </section>
  )
}

/** The text for the confirmation. The open conversation isn't deleted. */
const questionFor = (others: number, all: number): string =>
  others < all
    ? `删除其他 ${others} 个对话，包括工作空间里的？打开着的这个会留下。`
    : `删除全部 ${others} 个对话，包括工作空间里的？`
