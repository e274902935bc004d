/*
 * Shows the current mode or agent on a button and offers the others in its menu. The built-in
 * modes come first, then the user's agents. Edit requests from the agent items end up in local
 * state here, which opens the editor dialog next to the menu button rather than inside the menu.
 */
import { Suspense, useState } from 'react'
import type { ConversationSettings } from '../../../../shared/conversation'
import type { AgentDefinition } from '../../../../shared/hostApi/agentManager'
import { lazyPart } from '../../../lazyPart'
import { Icon } from '../../../theme/Icon'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { AgentIcon } from '../../AgentEditor/AgentIcon'
import { AgentItems } from './AgentItems'
import { useAgent } from '../../../stores/agents/customAgents'
import { CHAT_MODES, chooseMode, TOOL_CATEGORIES } from './chatModes'

/**
 * The import sits inside a function, so the editor's code isn't loaded along with the menu.
 */
const AgentEditorDialog = lazyPart(
  async () => (await import('../../AgentEditor/AgentEditorDialog')).AgentEditorDialog,
)

/** Chooses the conversation's mode (answer, work or plan first) or one of the user's own agents. */
export function ModeMenu({ conversation }: { conversation: ConversationSettings }) {
  const agent = useAgent(conversation.agentId)
  // Undefined means that the dialog is closed. An object without an agent opens it for a new one,
  // which is why the agent is wrapped instead of being stored directly.
  const [editing, setEditing] = useState<{ agent?: AgentDefinition }>()
  const mode = CHAT_MODES.find(({ id }) => id === conversation.mode)
  // An unknown mode borrows the icon and label of the first one, but `mode` itself stays
  // undefined, so no item is marked as current. A chosen agent takes precedence over both, on the
  // button and in the marking.
  const { icon, label } = mode ?? CHAT_MODES[0]
  return (
    <>
      <MenuButton
        kind="quiet"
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
                isCurrent={!agent && id === mode?.id}
                onChoose={() => chooseMode(conversation.id, id)}
              />
            ))}
            <AgentItems conversation={conversation} onEdit={(agent) => setEditing({ agent })} />
          </>
        }
      >
        <AgentIcon icon={agent?.icon ?? icon} />
        <span>{agent?.name ?? label}</span>
        <Icon name="ChevronDown" size={12} />
      </MenuButton>
      <Suspense>
        {editing && <AgentEditorDialog {...editing} onClose={() => setEditing(undefined)} />}
      </Suspense>
    </>
  )
}

/**
 * One line per category below the rule: a mode with two categories gives four lines.
 */
const infoOf = (desc: string, categories: readonly (keyof typeof TOOL_CATEGORIES)[]) =>
  [desc, '─'.repeat(8), ...categories.map((category) => TOOL_CATEGORIES[category])].join('\n')
