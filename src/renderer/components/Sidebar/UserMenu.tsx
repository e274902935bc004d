/*
 * Builds the button with the user's picture, name and unread count, and the menu that belongs to
 * it. It keeps no state of its own: the balance and the unread count come from hooks, and each
 * menu item calls a function of the parent. A click on the button also requests the balance again,
 * so the menu can open with the known value and be updated when the answer arrives.
 */
import type { UserProfile } from '../../services/session/authSession'
import { fetchBalance } from '../../services/creditsClient'
import { useBalance } from '../../services/useBalance'
import type { ViewId } from '../../views'
import { Icon } from '../../theme/Icon'
import { Count, countText } from '../controls/lists/Count'
import { MenuButton, MenuItem } from '../controls/overlays/Menu'
import { useUnreadCount } from './useUnreadCount'

/**
 * Sidebar extends these props and passes all of its own on to the menu, so a function added here
 * becomes a required prop of the side bar too.
 */
export interface UserMenuProps {
  user: UserProfile
  onNavigate(view: ViewId): void
  /**
   * The menu passes 'account' and 'system', which are ids in SETTINGS_TABS. The type is a plain
   * string, so the compiler won't notice if an id is renamed there.
   */
  onOpenSettings(tab: string): void
  onConnectModel(): void
  onOpenHelp(): void
  onOpenInvite(): void
  onCheckUpdate(): void
  onLogout(): void
}

/** The signed-in user, with a menu for account, settings and help. */
export function UserMenu(props: UserMenuProps) {
  const {
    user,
    onNavigate,
    onOpenSettings,
    onConnectModel,
    onOpenHelp,
    onOpenInvite,
    onCheckUpdate,
    onLogout,
  } = props
  // May have no value yet, which the menu shows as a dash. A balance of 0 is a real value and
  // appears as 0.00, and 12.5 as 12.50.
  const balance = useBalance()
  // Used twice: on the button itself, and in the menu beside the messages, where it is left out at
  // zero.
  const unread = useUnreadCount()
  const menu = (
    <>
      <MenuItem
        icon="Coins"
        label="Credits 余额"
        value={balance?.toFixed(2) ?? '—'}
        onChoose={() => onNavigate('credits-detail')}
      />
      <MenuItem icon="BarChart3" label="使用详情" onChoose={() => onNavigate('usage')} />
      <MenuItem
        icon="Bell"
        label="消息"
        value={unread > 0 ? countText(unread) : undefined}
        onChoose={() => onNavigate('messages')}
      />
      <MenuItem icon="Brain" label="记忆与进化" onChoose={() => onNavigate('memory')} />
      <hr />
      <MenuItem icon="Settings2" label="设置" onChoose={() => onOpenSettings('account')} />
      <MenuItem icon="Palette" label="外观" onChoose={() => onOpenSettings('system')} />
      <MenuItem icon="Plug" label="连接模型" onChoose={onConnectModel} />
      <MenuItem icon="MessageSquare" label="帮助与反馈" onChoose={onOpenHelp} />
      <MenuItem icon="Gift" label="去邀约" onChoose={onOpenInvite} />
      <MenuItem icon="RefreshCw" label="检查更新" onChoose={onCheckUpdate} />
      <hr />
      <MenuItem icon="LogOut" label="退出登录" isDanger onChoose={onLogout} />
    </>
  )
  // Without a picture, the first character of the nickname stands in for it. Spreading the string
  // splits it by code points, so an emoji at the start isn't cut in half as it would be with
  // nickname[0]. The picture is requested without a referrer, so its host isn't told which page
  // asked for it.
  return (
    <footer className="sidebar-user">
      <MenuButton
        className="user-block"
        title="用户菜单"
        menu={menu}
        onClick={() => void fetchBalance().catch(() => {})} // keeps the last known balance
      >
        {user.avatar ? (
          <img src={user.avatar} alt="" referrerPolicy="no-referrer" />
        ) : (
          <b aria-hidden>{[...user.nickname][0]}</b>
        )}
        <span>
          <strong>{user.nickname}</strong>
          <small>{user.loginMethod === 'wechat' ? '微信登录' : `账号 ${user.username}`}</small>
        </span>
        <Count value={unread} label="未读消息" />
        <Icon name="ChevronDown" size={14} />
      </MenuButton>
    </footer>
  )
}
