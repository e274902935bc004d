import type { ReactNode } from 'react'
import { workAreaRef } from './workAreas'
import './page.css'

interface PageProps {
  title: string
  /** Shown before the title. */
  back?: ReactNode
  /** Shown beside the title. */
  beside?: ReactNode
  className?: string
  children: ReactNode
}

/** The layout of a page with a title and a scrollable column. */
export function Page({ title, back, beside, className, children }: PageProps) {
  return (
    <div className="page">
      <div ref={workAreaRef} className={className ? `page-column ${className}` : 'page-column'}>
        <header>
          {back}
          <h1>{title}</h1>
          {beside}
        </header>
        {children}
      </div>
    </div>
  )
}
