import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { useSwitch } from '../state/switches'
import { copyAllMessages } from '../transcript/messages/actions/copyMessage'
import { toggleAllThinking } from '../transcript/parts/useThinkingFold'

export function MoreMenu({ conversationId }: { conversationId: string }) {
  const [asksEachStep, toggleAsking] = useSwitch('stepByStep')
  return (
    <MenuButton
      className="chat-more"
      kind="quiet"
      icon="TextAlignJustify"
      title="更多操作"
      aria-label="更多操作"
      menu={
        <>
          <MenuItem label="展开/折叠思考过程" onChoose={toggleAllThinking} />
          <MenuItem label="复制所有消息" onChoose={() => void copyAllMessages(conversationId)} />
          <hr />
          <MenuItem
            label="逐步确认"
            detail="智能体每调用一次工具，都先问你"
            isCurrent={asksEachStep}
            onChoose={toggleAsking}
          />
        </>
      }
    />
  )
}
