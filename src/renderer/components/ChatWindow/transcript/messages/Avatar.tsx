import picture from '../../../../assets/agent-icon-bot.svg'
import { Icon } from '../../../../theme/Icon'

/** Beside the first line of a message, where the window leaves room for it. */
export const Avatar = ({ isUser }: { isUser: boolean }) => (
  <span className="avatar" data-user={isUser || undefined}>
    {isUser ? <Icon name="User" size={16} /> : <img src={picture} alt="AI" draggable={false} />}
  </span>
)
