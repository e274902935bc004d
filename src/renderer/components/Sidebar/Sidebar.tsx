import logo from '../../assets/agent-icon-flow.svg'
import type { UserProfile } from '../../services/session/authSession'
import { VIEWS, type ViewId } from '../../views'
import { IconButton } from '../controls/Button'
import { ListRow } from '../controls/ListRow'
import { ConversationList } from './ConversationList'
import { UserMenu } from './UserMenu'
import './sidebar.css'

const viewEntries = Object.entries(VIEWS) as [ViewId, (typeof VIEWS)[ViewId]][]

interface SidebarProps {
  user: UserProfile
  activeView: ViewId
  onNavigate(view: ViewId): void
  onNewChat(): void
  onToggle(): void
  onOpenSettings(tab?: string): void
  onConnectModel(): void
  onOpenInvite(): void
  onCheckUpdate(): void
  onLogout(): void
}

export function Sidebar(props: SidebarProps) {
  const { activeView, onNavigate } = props
  return (
    <aside className="sidebar">
      <header className="sidebar-title">
        <img src={logo} alt="" width={22} height={22} />
        <strong>Quorvel</strong>
        <IconButton icon="PanelLeft" label="隐藏侧边栏" onClick={props.onToggle} />
      </header>
      <nav className="sidebar-views">
        <ListRow icon="SquarePen" label="新建对话" onOpen={props.onNewChat} />
        {viewEntries.length > 1 &&
          viewEntries.map(([id, { label, icon }]) => (
            <ListRow
              key={id}
              icon={icon}
              label={label}
              isCurrent={id === activeView}
              onOpen={() => onNavigate(id)}
            />
          ))}
      </nav>
      <ConversationList isChatShown={activeView === 'chat'} onOpen={() => onNavigate('chat')} />
      <UserMenu {...props} />
    </aside>
  )
}
