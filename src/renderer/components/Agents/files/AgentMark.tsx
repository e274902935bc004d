import { AgentIcon } from '../../AgentEditor/AgentIcon'

/** An agent's icon in its colour. */
export const AgentMark = ({ icon, color }: { icon: string; color: string }) => (
  <span className="agent-mark" style={{ color }}>
    <AgentIcon icon={icon} />
  </span>
)
