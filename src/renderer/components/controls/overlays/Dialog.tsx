import { useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../buttons/Button'
import { PlainIfBroken } from '../PlainIfBroken'
import './dialog.css'

/** Skips buttons with tabindex -1, which the browser would focus too. */
const FIRST_FIELD = ':is(button, input, select, textarea):not([tabindex="-1"])'

interface DialogProps {
  title: ReactNode
  isWarning?: boolean
  className?: string
  width?: CSSProperties['width']
  /** A dialog can stay mounted while it is closed, to keep what the user typed. */
  isOpen?: boolean
  onClose(): void
  /** The buttons at the bottom. */
  footer?: ReactNode
  children: ReactNode
}

/**
 * A modal dialog. Escape, its close button and a click outside close it. It opens with the focus on its first field
 * or button, unless another one has the attribute `data-first-focus`.
 */
export function Dialog({
  title,
  isWarning,
  className = '',
  width = 420,
  isOpen = true,
  onClose,
  footer,
  children,
}: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null)
  // Closing the dialog before it is removed returns the focus to the element that had it.
  useLayoutEffect(() => {
    const element = dialog.current
    if (!isOpen || !element) return
    element.showModal()
    const first = element.querySelector('[data-first-focus]') ?? element.querySelector(FIRST_FIELD)
    if (first instanceof HTMLElement) first.focus()
    return () => element.close()
  }, [isOpen])
  return (
    <dialog
      ref={dialog}
      className={`dialog ${className}`}
      style={{ width }}
      closedby="any"
      // Ignore the events of nested dialogs, which bubble up to here.
      onClose={(event) => event.target === event.currentTarget && isOpen && onClose()}
    >
      <h2>
        {isWarning && <Icon name="AlertTriangle" size={18} className="dialog-warning" />}
        {title}
      </h2>
      <PlainIfBroken>{children}</PlainIfBroken>
      {footer && <footer>{footer}</footer>}
      <IconButton className="dialog-close" icon="X" label="关闭" onClick={onClose} />
    </dialog>
  )
}
