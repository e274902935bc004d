/*
 * Draws a line that can be pressed to show or hide its content, and keeps the open state and the
 * scroll position outside the component, under keys made from rowKey. A row that is removed and
 * rendered again can so find its state, provided its rowKey is stable and unique.
 */
import { useCallback, type KeyboardEvent, type ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import { keepScrolled, keptState, useKeptState } from './useKeptState'

interface FoldProps {
  rowKey: string
  className?: string
  label: ReactNode
  /** What stands beside the line and can be pressed by itself. */
  aside?: ReactNode
  /** Until the reader folds or unfolds it. */
  isOpenAtFirst?: boolean
  /**
   * A function, so that the content is built only while the fold is open.
   */
  children: () => ReactNode
}

/** One quiet line that unfolds. */
export function Fold({ rowKey, className = '', label, aside, isOpenAtFirst = false, children }: FoldProps) {
  const [isOpen, setOpen] = useFold(rowKey, isOpenAtFirst)
  // Memoised, since a new function on each render would make React detach and attach the ref every
  // time.
  const contentRef = useCallback(
    (content: HTMLElement | null) => (content ? keepScrolled(`${rowKey}:scrolled`, content) : undefined),
    [rowKey],
  )
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !isOpen) return
    // With nested folds, one press of Escape closes only the innermost open one around the focus;
    // a closed fold lets the key pass.
    event.stopPropagation()
    setOpen(false)
  }
  return (
    <div className={`fold ${className}`} onKeyDown={onKeyDown}>
      <div className="fold-line">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {label}
          <Icon name="ChevronRight" size={13} className="fold-arrow" />
        </button>
        {aside}
      </div>
      {isOpen && (
        <div className="fold-content" ref={contentRef}>
          {children()}
        </div>
      )}
    </div>
  )
}

/** Whether a row is unfolded. */
export const useFold = (rowKey: string, isOpenAtFirst: boolean) =>
  useKeptState(foldKey(rowKey), isOpenAtFirst)

/**
 * Anything but a kept true counts as folded; isOpenAtFirst is not considered here.
 */
export const isUnfolded = (rowKey: string): boolean => keptState(foldKey(rowKey)) === true

const foldKey = (rowKey: string) => `${rowKey}:open`
