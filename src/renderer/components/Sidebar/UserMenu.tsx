import { useRef, type KeyboardEvent } from 'react'
import type { UserProfile } from '../../services/authSession'
import { Icon } from '../../theme/Icon'

interface UserMenuProps {
  user: UserProfile
  onOpenSettings(tab?: string): void
  onConnectModel(): void
  onCheckUpdate(): void
  onLogout(): void
}

/** Who is signed in, and what belongs to the person rather than to a view. */
export function UserMenu({ user, onOpenSettings, onConnectModel, onCheckUpdate, onLogout }: UserMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  const entries = [
    { icon: 'Plug', label: '连接模型', choose: onConnectModel },
    { icon: 'Settings2', label: '设置', choose: () => onOpenSettings('account') },
    { icon: 'Palette', label: '外观', choose: () => onOpenSettings('system') },
    { icon: 'RefreshCw', label: '检查更新', choose: onCheckUpdate },
    { icon: 'LogOut', label: '退出登录', choose: onLogout, isDanger: true },
  ]
  return (
    <footer className="sidebar-user">
      <button type="button" className="user-block" popoverTarget="user-menu" title="用户菜单">
        {user.avatar ? (
          <img src={user.avatar} alt="" referrerPolicy="no-referrer" />
        ) : (
          <b aria-hidden>{[...user.nickname][0]}</b>
        )}
        <span>
          <strong>{user.nickname}</strong>
          <small>{user.loginMethod === 'wechat' ? '微信登录' : `账号 ${user.username}`}</small>
        </span>
        <Icon name="ChevronDown" size={14} />
      </button>
      <div
        ref={menu}
        id="user-menu"
        className="popup-menu user-menu"
        popover="auto"
        role="menu"
        onKeyDown={moveFocus}
        onToggle={(event) => event.newState === 'open' && menu.current?.querySelector('button')?.focus()}
      >
        {entries.map(({ icon, label, choose, isDanger }) => (
          <button
            key={label}
            type="button"
            role="menuitem"
            className={isDanger ? 'danger' : undefined}
            onClick={() => {
              menu.current?.hidePopover()
              choose()
            }}
          >
            <Icon name={icon} size={15} />
            {label}
          </button>
        ))}
      </div>
    </footer>
  )
}

function moveFocus(event: KeyboardEvent<HTMLDivElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  const entries = [...event.currentTarget.querySelectorAll('button')]
  const at = entries.indexOf(document.activeElement as HTMLButtonElement)
  entries.at((at + step) % entries.length)?.focus()
}
