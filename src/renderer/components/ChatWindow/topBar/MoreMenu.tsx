import { MenuButton, MenuItem } from '../../controls/Menu'
import { copyAllMessages } from '../transcript/messages/actions/copyMessage'

export function MoreMenu({ conversationId }: { conversationId: string }) {
  return (
    <MenuButton
      className="chat-more"
      kind="quiet"
      icon="TextAlignJustify"
      title="更多操作"
      aria-label="更多操作"
      menu={<MenuItem label="复制所有消息" onChoose={() => void copyAllMessages(conversationId)} />}
    />
  )
}
