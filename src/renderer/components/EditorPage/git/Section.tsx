import type { ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'

/** Which sections are open, by title. Kept while the panel is hidden. */
const opened = new Map<string, boolean>()

interface SectionProps {
  id?: string
  title: string
  count?: number
  isOpenAtFirst?: boolean
  /** Shown at the end of the section's title. */
  action?: ReactNode
  children: ReactNode
}

/** A collapsible section of the Git panel. */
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
        {/* A click on the action must not collapse the section. */}
        {action && <span onClick={(event) => event.preventDefault()}>{action}</span>}
      </summary>
      {children}
    </details>
  )
}

/** Opens a section and scrolls to it. */
export function showSection(id: string): void {
  const section = document.getElementById(id) as HTMLDetailsElement
  section.open = true
  section.scrollIntoView({ block: 'nearest' })
}
