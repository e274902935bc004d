import type { ConversationPart } from '../../../../shared/conversation'
import { sendPageEvent } from '../../../pageEvents'
import { IconButton } from '../../controls/buttons/Button'
import { MoreMenu } from './MoreMenu'
import { Title } from './Title'
import './topBar.css'

interface TopBarProps {
  conversation: ConversationPart
  sidebarVisible: boolean
  onToggleSidebar(): void
  onOpenSettings(): void
}

/** What belongs to the conversation as a whole. */
export function TopBar({ conversation, sidebarVisible, onToggleSidebar, onOpenSettings }: TopBarProps) {
  const hasBegun = conversation.messages.length > 0
  return (
    <header className="chat-top-bar">
      <IconButton
        icon={sidebarVisible ? 'PanelLeftClose' : 'PanelLeftOpen'}
        label={sidebarVisible ? '收起侧边栏' : '展开侧边栏'}
        onClick={onToggleSidebar}
      />
      <IconButton icon="Plus" label="新建对话" onClick={() => sendPageEvent('menu:file:new-chat')} />
      {hasBegun && <Title key={conversation.id} conversation={conversation} />}
      <IconButton className="chat-settings" icon="Settings2" label="设置" onClick={() => onOpenSettings()} />
      {hasBegun && <MoreMenu conversationId={conversation.id} />}
    </header>
  )
}
