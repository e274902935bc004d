import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'

/** As the user has left them, by title. */
const opened = new Map<string, boolean>()

interface SectionProps {
  id?: string
  title: string
  count?: number
  isOpenAtFirst?: boolean
  /** Stands at the end of its head. */
  action?: ReactNode
  children: ReactNode
}

/** A part of the panel that can be closed. */
export function Section({ id, title, count, isOpenAtFirst = true, action, children }: SectionProps) {
  return (
    <details
      id={id}
      className="git-section"
      open={opened.get(title) ?? isOpenAtFirst}
      onToggle={({ currentTarget }) => opened.set(title, currentTarget.open)}
    >
      <summary>
        <Icon name="ChevronRight" size={12} />
        {title}
        {count !== undefined && <data>{count}</data>}
        {/* What it does is no click on the head. */}
        {action && <span onClick={(event) => event.preventDefault()}>{action}</span>}
      </summary>
      {children}
    </details>
  )
}

/** Opens a part and scrolls to it. */
export function showSection(id: string): void {
  const section = document.getElementById(id) as HTMLDetailsElement
  section.open = true
  section.scrollIntoView({ block: 'nearest' })
}
