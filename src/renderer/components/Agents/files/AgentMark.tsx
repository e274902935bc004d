import { AgentIcon } from '../../AgentEditor/AgentIcon'

/** Before an agent's name in a list. */
export const AgentMark = ({ icon, color }: { icon: string; color: string }) => (
  <span className="agent-mark" style={{ color }}>
    <AgentIcon icon={icon} />
  </span>
)
