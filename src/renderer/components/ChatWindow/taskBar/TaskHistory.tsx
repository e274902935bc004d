/*
 * Shows a menu of recent conversations, from which one can be opened or, after a confirmation,
 * deleted. The rows are derived from the conversation store, so a change to its summaries updates
 * them. Deleting goes through `deleteTask`, which also closes the tab.
 */
import { useMemo, useState } from 'react'
import type { ConversationSummary } from '../../../../shared/conversation'
import { useConversationStore } from '../../../stores/conversations/conversationStore'
import { IconButton } from '../../controls/buttons/Button'
import { modeIconOf } from '../../controls/conversations/modeIconOf'
import { askIfSure } from '../../controls/overlays/ask'
import { IconMenuButton, MenuItem } from '../../controls/overlays/Menu'
import { formatRelativeTime } from '../../controls/times/relativeTime'
import { selectConversation } from '../state/chatStore'
import { deleteTask } from './openTabs'

/**
 * Limits the rows after sorting, so the oldest tasks are the ones left out.
 */
const MAX_SHOWN = 40

/** A menu with the latest tasks. */
export function TaskHistory({ activeId }: { activeId: string }) {
  const summaries = useConversationStore(({ summaries }) => summaries)
  // Set again with each opening, so that the ages in all rows are measured from that same moment
  // and not from the first render.
  const [now, setNow] = useState(Date.now)
  // `toSorted` copies the list, because sorting in place would reorder the store's own array.
  // Missing summaries give an empty list.
  const latest = useMemo(
    () => summaries?.toSorted((a, b) => b.lastActivityAt - a.lastActivityAt).slice(0, MAX_SHOWN) ?? [],
    [summaries],
  )
  return (
    <IconMenuButton
      menuClass="task-history"
      icon="History"
      label="历史任务"
      onOpen={() => setNow(Date.now())}
      menu={
        <>
          <h3>历史任务</h3>
          {latest.length === 0 && <p>暂无历史任务</p>}
          {latest.map((task) => (
            <div key={task.id} className="task-history-row">
              <MenuItem
                icon={modeIconOf(task.mode)}
                label={task.title || '未命名任务'}
                value={formatRelativeTime(task.lastActivityAt, now)}
                isCurrent={task.id === activeId}
                onChoose={() => void selectConversation(task.id)}
              />
              <IconButton
                icon="Trash2"
                size={13}
                label={`删除任务 ${task.title}`}
                title="删除任务"
                onClick={() => void askToDelete(task)}
              />
            </div>
          ))}
        </>
      }
    />
  )
}

async function askToDelete({ id, title }: ConversationSummary): Promise<void> {
  // `deleteTask` closes the tab first, so another conversation is selected before an active one is
  // deleted.
  if (await askIfSure('删除任务？', '删除', title)) await deleteTask(id)
}
