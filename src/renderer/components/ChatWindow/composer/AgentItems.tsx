/*
 * Lists the user's own agents inside a menu, each with buttons to edit and delete it, and ends
 * with an item for creating one. Choosing an agent applies it to the given conversation, while
 * editing is handed to the parent through `onEdit`. The list comes from the agents' store, so the
 * menu follows its changes.
 */
import type { ConversationSettings } from '../../../../shared/conversation'
import type { AgentDefinition } from '../../../../shared/hostApi/agentManager'
import { IconButton } from '../../controls/buttons/Button'
import { GrowingList } from '../../controls/lists/GrowingList'
import { MenuItem } from '../../controls/overlays/Menu'
import { AgentIcon } from '../../AgentEditor/AgentIcon'
import { deleteAgent } from '../../AgentEditor/deleteAgent'
import { chooseAgent, useCustomAgents } from '../../../stores/agents/customAgents'
import './agentItems.css'

interface AgentItemsProps {
  conversation: ConversationSettings
  /** Opens the agent editor; without an agent, for a new one. */
  onEdit(agent?: AgentDefinition): void
}

/** Menu items for the agents that the user has created. */
export function AgentItems({ conversation, onEdit }: AgentItemsProps) {
  const agents = useCustomAgents(({ agents }) => agents)
  // The heading depends on there being agents, but the last item is always there. It calls
  // `onEdit` without an argument, which asks for a new agent.
  return (
    <>
      <hr />
      {agents.length > 0 && <h3>自定义智能体</h3>}
      <GrowingList
        items={agents}
        renderItem={(agent) => (
          <div key={agent.id} className="agent-item">
            <MenuItem
              mark={<AgentIcon icon={agent.icon} />}
              label={agent.name}
              info={infoOf(agent)}
              isCurrent={agent.id === conversation.agentId}
              onChoose={() => chooseAgent(conversation.id, agent.id)}
            />
            <IconButton icon="Pencil" size={13} label={`编辑 ${agent.name}`} onClick={() => onEdit(agent)} />
            <IconButton
              icon="X"
              size={13}
              label={`删除 ${agent.name}`}
              onClick={() => void deleteAgent(agent)}
            />
          </div>
        )}
      />
      <MenuItem icon="Plus" label="新建智能体" detail="创建自定义 AI 智能体" onChoose={() => onEdit()} />
    </>
  )
}

const LINE = '─'.repeat(8)

/**
 * Builds the tooltip, one entry per line. Without a description, 3 enabled tools give "3 个可用工具",
 * while an empty list gives "全部 个可用工具", because 0 is falsy: an empty list means no restriction,
 * not no tools.
 */
function infoOf({ description, config: { enabledTools, systemPrompt } }: AgentDefinition): string {
  const tools = enabledTools.length > 0 ? enabledTools : ['（未限制工具：使用全部可用工具）']
  return [
    description || `${enabledTools.length || '全部'} 个可用工具`,
    LINE,
    ...tools,
    ...(systemPrompt ? [LINE, '已设定角色提示词'] : []),
  ].join('\n')
}
