/*
 * Renders a header with the task actions and, below it, a row of tabs for the open conversations.
 * The list of tabs comes from `useOpenTabs` and the active one from the `conversation` prop, so
 * the bar keeps no state of its own. Clicking a tab or closing it changes the shared stores and
 * settings, and the new state comes back through the hooks and the prop.
 */
import type { ConversationPart } from '../../../../shared/conversation'
import logo from '../../../assets/agent-icon-flow.svg'
import { sendPageEvent } from '../../../pageEvents'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../../controls/buttons/Button'
import { modeIconOf } from '../../controls/conversations/modeIconOf'
import { RunStateBadge } from '../../controls/conversations/RunStateBadge'
import { useRunStates } from '../../controls/conversations/useRunStates'
import { moveFocus } from '../../controls/lists/moveFocus'
import { selectConversation } from '../state/chatStore'
import { MoreMenu } from '../topBar/MoreMenu'
import { closeTab, useOpenTabs } from './openTabs'
import { TaskHistory } from './TaskHistory'
import './taskBar.css'

/**
 * Shown for an empty title, also in the labels, so that a tab's buttons always have a name.
 */
const UNNAMED = '未命名任务'

interface ChatTaskBarProps {
  conversation: ConversationPart
  onOpenSettings(): void
}

/** The bar above a chat without a side bar. It shows the open tasks as tabs, and has a menu with the latest ones. */
export function ChatTaskBar({ conversation, onOpenSettings }: ChatTaskBarProps) {
  return (
    <header className="task-bar">
      <div className="task-bar-head">
        <strong title="Quorvel">
          <img src={logo} alt="" width={18} height={18} />
          Quorvel
        </strong>
        <IconButton icon="Plus" label="新建任务" onClick={() => sendPageEvent('menu:file:new-chat')} />
        <TaskHistory activeId={conversation.id} />
        <IconButton icon="Settings2" label="设置" onClick={onOpenSettings} />
        <MoreMenu conversation={conversation} withSidePanel />
      </div>
      <TaskTabs conversation={conversation} />
    </header>
  )
}

function TaskTabs({ conversation }: { conversation: ConversationPart }) {
  // Contains the shown conversation even if it has no messages yet, so there is always an active
  // tab.
  const tabs = useOpenTabs(conversation)
  // A conversation's entry here takes precedence; without one, the badge falls back to the
  // `taskStatus` of its summary.
  const runStates = useRunStates()
  return (
    <div className="task-tabs" role="tablist" aria-label="打开的任务" onKeyDown={moveFocus}>
      {tabs.map(({ id, title, mode, taskStatus }) => {
        const isActive = id === conversation.id
        const name = title || UNNAMED
        // The tab and its close button are siblings in a plain element, because a button can't
        // contain another button. The wrapper handles the middle button (1), so that it closes the
        // tab from anywhere on it.
        return (
          <div
            key={id}
            ref={isActive ? bringIntoSight : undefined}
            className="task-tab"
            data-active={isActive || undefined}
            // Prevents scrolling with the mouse wheel button.
            onMouseDown={(event) => event.button === 1 && event.preventDefault()}
            onAuxClick={({ button }) => button === 1 && void closeTab(id)}
          >
            <button
              type="button"
              role="tab"
              title={name}
              aria-selected={isActive}
              onClick={() => void selectConversation(id)}
            >
              <Icon name={modeIconOf(mode)} size={13} />
              <RunStateBadge state={runStates[id] ?? taskStatus} />
              <span>{name}</span>
            </button>
            <IconButton
              icon="X"
              size={12}
              label={`关闭标签 ${name}`}
              title="关闭标签"
              onClick={() => void closeTab(id)}
            />
          </div>
        )
      })}
    </div>
  )
}

/**
 * Defined outside the component so that the ref keeps its identity: React calls it when a tab
 * becomes active, not with every render, which would undo the user's scrolling. React passes null
 * when the ref is detached.
 */
const bringIntoSight = (tab: HTMLElement | null) =>
  tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
