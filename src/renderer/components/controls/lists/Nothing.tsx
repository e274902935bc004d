import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import '../layout/page.css'

interface NothingProps {
  icon?: IconName
  title: string
  /** What can be done about it. */
  hint?: string
  /** The button for it. */
  children?: ReactNode
}

/** Stands on a page in place of a list that has nothing to show. */
export function Nothing({ icon, title, hint, children }: NothingProps) {
  return (
    <p className="page-nothing">
      {icon && <Icon name={icon} size={28} />}
      <strong>{title}</strong>
      {hint}
      {children}
    </p>
  )
}
