import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import './listRow.css'

interface ListRowProps {
  icon?: IconName
  /** Shown instead of an icon. */
  mark?: ReactNode
  label: ReactNode
  /** Secondary text after the label, such as a path. */
  detail?: string
  /** The tooltip. */
  title?: string
  isCurrent?: boolean
  /** Set for a row that expands and collapses a section. */
  isExpanded?: boolean
  /** -1 for a row of a long list that is reached with the arrow keys. */
  tabIndex?: number
  onOpen(): void
  /** Shown at the end of the row: a state or further buttons. */
  children?: ReactNode
}

/** A row of a list that opens something on click. */
export function ListRow({
  icon,
  mark,
  label,
  detail,
  title,
  isCurrent,
  isExpanded,
  tabIndex,
  onOpen,
  children,
}: ListRowProps) {
  return (
    <div className="list-row" aria-current={isCurrent || undefined}>
      <button type="button" title={title} tabIndex={tabIndex} aria-expanded={isExpanded} onClick={onOpen}>
        {icon && <Icon name={icon} size={15} />}
        {mark}
        <span>{label}</span>
        {detail && <small>{detail}</small>}
        {isExpanded !== undefined && <Icon name="ChevronRight" size={14} className="list-row-caret" />}
      </button>
      {children}
    </div>
  )
}
