import { useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../buttons/Button'
import './dialog.css'

/** Left to itself, the browser also takes what Tab passes over. */
const FIRST_FIELD = ':is(button, input, select, textarea):not([tabindex="-1"])'

interface DialogProps {
  title: ReactNode
  isWarning?: boolean
  className?: string
  width?: CSSProperties['width']
  /** A dialog that stays mounted while it is closed keeps what was typed. */
  isOpen?: boolean
  onClose(): void
  /** The buttons at its foot. */
  footer?: ReactNode
  children: ReactNode
}

/** Lies over the page, which waits. Escape, its cross and a click beside it close it. */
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
  // Closed before it goes, it gives the focus back.
  useLayoutEffect(() => {
    const element = dialog.current
    if (!isOpen || !element) return
    element.showModal()
    element.querySelector<HTMLElement>(FIRST_FIELD)?.focus()
    return () => element.close()
  }, [isOpen])
  return (
    <dialog
      ref={dialog}
      className={`dialog ${className}`}
      style={{ width }}
      closedby="any"
      // That of a dialog within comes by here, too.
      onClose={(event) => event.target === event.currentTarget && isOpen && onClose()}
    >
      <h2>
        {isWarning && <Icon name="AlertTriangle" size={18} className="dialog-warning" />}
        {title}
      </h2>
      {children}
      {footer && <footer>{footer}</footer>}
      <IconButton className="dialog-close" icon="X" label="关闭" onClick={onClose} />
    </dialog>
  )
}
