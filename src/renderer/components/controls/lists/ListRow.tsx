import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import './listRow.css'

interface ListRowProps {
  icon?: IconName
  /** In place of an icon. */
  mark?: ReactNode
  label: ReactNode
  /** Said quietly behind the label, such as a place. */
  detail?: string
  /** Shown under the pointer. */
  title?: string
  isCurrent?: boolean
  /** Of a row that opens and closes what stands under it. */
  isExpanded?: boolean
  onOpen(): void
  /** What stands at the row's end: a state, and what else can be done. */
  children?: ReactNode
}

/** A line of a list that opens something. */
export function ListRow({
  icon,
  mark,
  label,
  detail,
  title,
  isCurrent,
  isExpanded,
  onOpen,
  children,
}: ListRowProps) {
  return (
    <div className="list-row" aria-current={isCurrent || undefined}>
      <button type="button" title={title} aria-expanded={isExpanded} onClick={onOpen}>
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
