import type { ReactNode } from 'react'
import type { ConversationSettings } from '../../../../../shared/conversation'
import { Icon } from '../../../../theme/Icon'
import { moveFocus } from '../../../controls/lists/moveFocus'
import './picker.css'

export interface PickerProps {
  conversation: ConversationSettings
  onChosen(): void
  /** Called when the picker closes without a choice. */
  onClose(): void
}

interface PickerPanelProps extends Pick<PickerProps, 'onClose'> {
  label: string
  /** Shown when there is nothing to choose. */
  emptyText?: string
  children: ReactNode[]
}

/** A panel above the composer with rows to choose from. The arrow keys move between them and wrap around. */
export function PickerPanel({ label, emptyText, onClose, children }: PickerPanelProps) {
  return (
    <div
      ref={fit}
      className="picker"
      tabIndex={-1}
      role="menu"
      aria-label={label}
      onKeyDown={(event) => (event.key === 'Escape' ? onClose() : moveFocus(event))}
    >
      {children.length > 0 ? children : <p>{emptyText}</p>}
    </div>
  )
}

const MAX_HEIGHT_PX = 360
/** Keeps the window's title bar free. */
const TOP_PX = 36

function fit(panel: HTMLElement | null) {
  if (!panel) return undefined
  const limit = () => {
    panel.style.maxHeight = `${Math.min(MAX_HEIGHT_PX, panel.getBoundingClientRect().bottom - TOP_PX)}px`
  }
  limit()
  window.addEventListener('resize', limit)
  return () => window.removeEventListener('resize', limit)
}

interface PickerRowProps {
  icon: string
  label: string
  description: string
  isDisabled?: boolean
  onChoose(): void
}

export function PickerRow({ icon, label, description, isDisabled, onChoose }: PickerRowProps) {
  return (
    <button type="button" role="menuitem" disabled={isDisabled} onClick={onChoose}>
      <Icon name={icon} />
      <span>
        {label}
        <small>{description}</small>
      </span>
    </button>
  )
}
