import { Icon } from '../../../../theme/Icon'

/** Some have an icon of the page, some an emoji. */
export const AgentIcon = ({ icon }: { icon: string }) =>
  /^[A-Z]/.test(icon) ? <Icon name={icon} size={15} /> : <i className="agent-emoji">{icon}</i>
