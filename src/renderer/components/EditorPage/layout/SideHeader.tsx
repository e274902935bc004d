import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import './sideHeader.css'

interface SideHeaderProps {
  title: string
  /** What the view shows, such as the name of the open folder. */
  detail?: string
  icon?: IconName
  /** Shown at the end of the line: states and buttons for the whole view. */
  children?: ReactNode
}

/** The title bar of a view in the side bar. */
export const SideHeader = ({ title, detail, icon, children }: SideHeaderProps) => (
  <header className="side-header">
    {icon && <Icon name={icon} size={15} />}
    <h2 title={detail ?? title}>
      {title}
      {detail && <strong>{detail}</strong>}
    </h2>
    {children}
  </header>
)
