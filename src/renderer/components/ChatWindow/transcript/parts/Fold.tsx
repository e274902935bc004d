/*
 * Keeps the open state and inner scroll positions under keys made from `rowKey`, so both outlast
 * the component. Two folds with the same `rowKey` would therefore open and close together.
 */
import { useCallback, type KeyboardEvent, type ReactNode } from 'react'
import { Icon } from '../../../../theme/Icon'
import { keepScrolled, keptState, useKeptState } from './useKeptState'

interface FoldProps {
  rowKey: string
  className?: string
  label: ReactNode
  /** Content beside the line, which can have its own buttons. */
  aside?: ReactNode
  /** The state until the reader expands or collapses the section. */
  isOpenAtFirst?: boolean
  /**
   * A function, so that collapsed content is never built.
   */
  children: () => ReactNode
}

/** A collapsible section with a one-line header. */
export function Fold({ rowKey, className = '', label, aside, isOpenAtFirst = false, children }: FoldProps) {
  const [isOpen, setOpen] = useKeptState(foldKey(rowKey), isOpenAtFirst)
  // The callback must stay the same between renders, or React would detach and attach it each time
  // and scroll the content back to its stored positions.
  const contentRef = useCallback(
    (content: HTMLElement | null) => (content ? keepScrolled(`${rowKey}:scrolled`, content) : undefined),
    [rowKey],
  )
  const onKeyDown = (event: KeyboardEvent) => {
    // A closed fold lets Escape pass to the elements around it; an open one uses it up, so nested
    // folds close from the inside out.
    if (event.key !== 'Escape' || !isOpen) return
    event.stopPropagation()
    setOpen(false)
  }
  return (
    <div className={`fold ${className}`} onKeyDown={onKeyDown}>
      <FoldLine isOpen={isOpen} onToggle={() => setOpen(!isOpen)} aside={aside}>
        {label}
      </FoldLine>
      {isOpen && (
        <div className="fold-content" ref={contentRef}>
          {children()}
        </div>
      )}
    </div>
  )
}

interface FoldLineProps {
  isOpen: boolean
  onToggle(): void
  aside?: ReactNode
  children: ReactNode
}

export const FoldLine = ({ isOpen, onToggle, aside, children }: FoldLineProps) => (
  <div className="fold-line">
    <button type="button" aria-expanded={isOpen} onClick={onToggle}>
      {children}
      <Icon name="ChevronRight" size={13} className="fold-arrow" />
    </button>
    {aside}
  </div>
)

/**
 * False for a fold that is open only through `isOpenAtFirst`, since nothing is stored until it is
 * toggled.
 */
export const isUnfolded = (rowKey: string): boolean => keptState(foldKey(rowKey)) === true

const foldKey = (rowKey: string) => `${rowKey}:open`
