import picture from '../../../../assets/agent-icon-bot.svg'
import { Icon } from '../../../../theme/Icon'

/** The sender's picture beside the first line of a message. It is hidden when the window is too narrow. */
export const Avatar = ({ isUser }: { isUser: boolean }) => (
  <span className="avatar" data-user={isUser || undefined}>
    {isUser ? <Icon name="User" size={16} /> : <img src={picture} alt="AI" draggable={false} />}
  </span>
)
