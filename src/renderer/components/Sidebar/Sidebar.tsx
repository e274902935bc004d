/*
 * Lays out the views, the two conversation lists and the user menu, and works out which list holds
 * the active conversation. A conversation with a workspacePath belongs to the workspaces, one
 * without to the tasks. Which lists are open is kept in a store outside the component, together
 * with a key for what was last shown. When that key changes the fitting list opens by itself, and
 * in between the user's own toggles stand.
 */
import { useEffect, type KeyboardEvent } from 'react'
import { create } from 'zustand'
import type { Workspace } from '../../../shared/hostApi/workspace'
import logo from '../../assets/agent-icon-flow.svg'
import type { IconName } from '../../theme/icons'
import { AGENTS_PAGE_ENABLED, type ViewId } from '../../views'
import { ListRow } from '../controls/lists/ListRow'
import { moveFocus } from '../controls/lists/moveFocus'
import { TaskList } from './TaskList'
import { useConversations } from './useConversations'
import { UserMenu, type UserMenuProps } from './UserMenu'
import { WorkspaceList } from './WorkspaceList'
import './sidebar.css'

interface SidebarProps extends UserMenuProps {
  activeView: ViewId
  onNewChat(): void
  onOpenFolder(folder: Workspace): void
  /** Called when a folder was removed from the list. New conversations don't use it any more. */
  onForgetFolder(path: string): void
}

const VIEWS: { id: ViewId; icon: IconName; label: string }[] = [
  ...(AGENTS_PAGE_ENABLED ? [{ id: 'agents', icon: 'Bot', label: '智能体' } as const] : []),
  { id: 'workspace', icon: 'Code', label: '编辑器' },
  { id: 'skills', icon: 'Wrench', label: '技能' },
  { id: 'automation', icon: 'Zap', label: '自动化' },
  { id: 'plugins', icon: 'Puzzle', label: '插件' },
]

type ListId = 'tasks' | 'workspaces'

/** The side bar with all views and conversations. */
export function Sidebar(props: SidebarProps) {
  const { activeView, onNavigate } = props
  const conversations = useConversations()
  const { summaries, activeId } = conversations
  // Undefined while the summaries load, or if activeId isn't among them. Neither list is the
  // active one then.
  const active = summaries?.find(({ id }) => id === activeId)
  const activeList: ListId | undefined = active && (active.workspacePath ? 'workspaces' : 'tasks')
  // The length is tested first because every() is true for an empty list, which would open the
  // workspaces for a user without conversations.
  const isAllInFolders = summaries?.length && summaries.every(({ workspacePath }) => workspacePath)
  // The editor view, or having no conversation outside a folder, leads to the workspaces whatever
  // is active. Otherwise the list of the active conversation is used, if there is one.
  const shownList = activeView === 'workspace' || isAllInFolders ? 'workspaces' : activeList
  // The first argument is a key, such as "tasks false 7" for conversation 7 in the chat view.
  // Going to the editor makes it "workspaces true 7", which counts as something new. It also
  // changes when the summaries arrive, so the list can open after loading.
  const [openLists, toggleList] = useOpenLists(
    `${shownList} ${activeView === 'workspace'} ${activeId}`,
    shownList,
  )

  // Props that both lists share. Outside the chat view shownId is null and isCurrent false, so
  // only the entry of the view is marked.
  const propsOf = (list: ListId) => ({
    conversations: { ...conversations, shownId: activeView === 'chat' ? activeId : null },
    isCurrent: activeView === 'chat' && activeList === list,
    isOpen: openLists.includes(list),
    onToggle: () => toggleList(list),
    onShowChat: () => onNavigate('chat'),
  })
  return (
    <aside className="sidebar">
      <header className="sidebar-title">
        <img src={logo} alt="" width={22} height={22} />
        <strong>Quorvel</strong>
      </header>
      <nav className="sidebar-views">
        <ListRow icon="SquarePen" label="新增任务" onOpen={props.onNewChat} />
        {VIEWS.map(({ id, icon, label }) => (
          <ListRow
            key={id}
            icon={icon}
            label={label}
            isCurrent={id === activeView}
            onOpen={() => onNavigate(id)}
          />
        ))}
      </nav>
      <div className="sidebar-conversations" onKeyDown={moveToRow}>
        <TaskList {...propsOf('tasks')} />
        <WorkspaceList
          {...propsOf('workspaces')}
          onOpenFolder={props.onOpenFolder}
          onForgetFolder={props.onForgetFolder}
        />
      </div>
      <UserMenu {...props} />
    </aside>
  )
}

/** Moves the focus to another row with the keys up, down, home and end. Most conversations can't be reached with Tab. */
function moveToRow(event: KeyboardEvent<HTMLElement>): void {
  const target = event.target as Element
  // Key events from the popover with the delete question bubble up to here as well, and must not
  // move the focus away from it.
  if (!/^(?:Arrow(?:Up|Down)|Home|End)$/.test(event.key) || target.closest('[popover]')) return
  // Starts from the first button of the row, so the arrows also work while the focus is on the
  // delete button in that row.
  moveFocus(event, '.list-row > button:first-child', target.closest('.list-row')?.firstElementChild)
}

/** Which lists are open. Kept while the side bar is hidden. */
const useLists = create<{ open: ListId[]; lastShown?: string }>()(() => ({ open: ['tasks'] }))

/** Opens the list that contains the current conversation whenever another one is shown. */
function useOpenLists(shown: string, list: ListId | undefined) {
  const { open } = useLists()
  useEffect(() => {
    // Reads the store directly, so open needn't be a dependency and a toggle by the user doesn't
    // run this effect again.
    const { open, lastShown } = useLists.getState()
    // As lastShown is in the store, a side bar that is mounted again with the same key leaves a
    // list closed that the user had closed.
    if (shown === lastShown) return
    // The key is saved even if there is no list to open. Lists are only added here, so one that is
    // already open stays open.
    useLists.setState({ lastShown: shown, open: list && !open.includes(list) ? [...open, list] : open })
  }, [shown, list])
  const toggle = (id: ListId) =>
    useLists.setState({ open: open.includes(id) ? open.filter((each) => each !== id) : [...open, id] })
  return [open, toggle] as const
}
