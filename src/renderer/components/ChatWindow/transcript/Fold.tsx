import type { ReactNode } from 'react'
import { create } from 'zustand'
import { Icon } from '../../../theme/Icon'

/** Rows that are unfolded. A row that scrolls out of sight is taken down and must find itself as it was. */
const useUnfolded = create<Record<string, boolean>>()(() => ({}))

interface FoldProps {
  rowKey: string
  className?: string
  label: ReactNode
  /** What stands beside the line and can be pressed by itself. */
  aside?: ReactNode
  children: () => ReactNode
}

/** One quiet line that unfolds. */
export function Fold({ rowKey, className = '', label, aside, children }: FoldProps) {
  const isOpen = useUnfolded((unfolded) => unfolded[rowKey] ?? false)
  return (
    <div className={`fold ${className}`}>
      <div className="fold-line">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => useUnfolded.setState({ [rowKey]: !isOpen })}
        >
          {label}
          <Icon name="ChevronRight" size={13} className="fold-arrow" />
        </button>
        {aside}
      </div>
      {isOpen && <div className="fold-content">{children()}</div>}
    </div>
  )
}
