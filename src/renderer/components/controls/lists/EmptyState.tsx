import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import '../layout/page.css'

interface EmptyStateProps {
  icon?: IconName
  title: string
  /** Tells the user what to do. */
  hint?: string
  /** A button for that. */
  children?: ReactNode
}

/** Shown instead of an empty list. */
export function EmptyState({ icon, title, hint, children }: EmptyStateProps) {
  return (
    <p className="page-nothing">
      {icon && <Icon name={icon} size={28} />}
      <strong>{title}</strong>
      {hint}
      {children}
    </p>
  )
}
