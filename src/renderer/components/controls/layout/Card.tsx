/*
 * Renders a titled section whose `tone` goes to the stylesheet as `data-tone`; "warning" also adds
 * an icon and the alertdialog role.
 */
import { useId, type ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import './card.css'

interface CardProps {
  title: ReactNode
  /** "asking": the user must answer; "warning": the action can't be undone. */
  tone?: 'asking' | 'warning'
  children: ReactNode
}

export function Card({ title, tone, children }: CardProps) {
  // Ties the section to its own heading, even with several cards on a page.
  const id = useId()
  return (
    <section
      className="card"
      data-tone={tone}
      role={tone === 'warning' ? 'alertdialog' : undefined}
      aria-labelledby={id}
    >
      <h4 id={id}>
        {tone === 'warning' && <Icon name="AlertTriangle" size={16} />}
        {title}
      </h4>
      {children}
    </section>
  )
}
