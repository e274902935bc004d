import type { ConversationPart } from '../../../../shared/conversation'
import { Icon } from '../../../theme/Icon'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { CHAT_MODES, chooseMode, TOOL_CATEGORIES } from './chatModes'

/** Whether the conversation is answered, worked on or planned first. */
export function ModeMenu({ conversation }: { conversation: ConversationPart }) {
  const current = CHAT_MODES.find(({ id }) => id === conversation.mode)
  const { icon, label } = current ?? CHAT_MODES[0]
  return (
    <MenuButton
      kind="quiet"
      icon={icon}
      className="mode-dropdown-trigger"
      title="选择方式"
      menuClass="mode-dropdown-panel"
      menu={
        <>
          <h3>默认模式</h3>
          {CHAT_MODES.map(({ id, icon, label, desc, toolCategories }) => (
            <MenuItem
              key={id}
              icon={icon}
              label={label}
              detail={desc}
              info={infoOf(desc, toolCategories)}
              isCurrent={id === current?.id}
              onChoose={() => chooseMode(conversation.id, id)}
            />
          ))}
        </>
      }
    >
      <span>{label}</span>
      <Icon name="ChevronDown" size={12} />
    </MenuButton>
  )
}

const infoOf = (desc: string, categories: readonly (keyof typeof TOOL_CATEGORIES)[]) =>
  [desc, '─'.repeat(8), ...categories.map((category) => TOOL_CATEGORIES[category])].join('\n')
