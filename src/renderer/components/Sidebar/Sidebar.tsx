import logo from '../../assets/agent-icon-flow.svg'
import type { UserProfile } from '../../services/session/authSession'
import { VIEWS, type ViewId } from '../../views'
import { IconButton } from '../controls/Button'
import { ListRow } from '../controls/ListRow'
import { ConversationRow } from './ConversationRow'
import { useConversations } from './useConversations'
import { UserMenu } from './UserMenu'
import { useWork } from './useWork'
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
  onCheckUpdate(): void
  onLogout(): void
}

export function Sidebar(props: SidebarProps) {
  const { activeView, onNavigate } = props
  const { groups, activeId, open, remove } = useConversations()
  const work = useWork()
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
      <div className="sidebar-conversations">
        {groups?.map((group) => (
          <section key={group.label}>
            <h2>{group.label}</h2>
            {group.conversations.map((conversation) => (
              <ConversationRow
                key={conversation.id}
                conversation={conversation}
                isActive={activeView === 'chat' && conversation.id === activeId}
                work={work[conversation.id]}
                onOpen={() => {
                  open(conversation.id)
                  onNavigate('chat')
                }}
                onDelete={() => void remove(conversation.id)}
              />
            ))}
          </section>
        ))}
        {groups?.length === 0 && <p>还没有对话</p>}
      </div>
      <UserMenu {...props} />
    </aside>
  )
}
