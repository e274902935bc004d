import { Icon } from '../../theme/Icon'
import { drawings } from '../../theme/icons'
import './agentIcon.css'

/** An agent's icon: an emoji or the name of a page icon. Unknown names show a default icon. */
export const AgentIcon = ({ icon, size = 15 }: { icon: string; size?: number }) =>
  /^[A-Z]/.test(icon) ? (
    <Icon name={Object.hasOwn(drawings, icon) ? icon : 'Bot'} size={size} />
  ) : (
    <i className="agent-emoji" style={{ width: size, fontSize: size - 2 }}>
      {icon}
    </i>
  )
