import { Icon } from '../../theme/Icon'
import { drawings } from '../../theme/icons'
import './agentIcon.css'

/** Some have an icon of the page, some an emoji; a name that the page doesn't know stands for any icon. */
export const AgentIcon = ({ icon, size = 15 }: { icon: string; size?: number }) =>
  /^[A-Z]/.test(icon) ? (
    <Icon name={Object.hasOwn(drawings, icon) ? icon : 'Bot'} size={size} />
  ) : (
    <i className="agent-emoji" style={{ width: size, fontSize: size - 2 }}>
      {icon}
    </i>
  )
