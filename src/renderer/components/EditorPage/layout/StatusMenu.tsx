/*
 * Wraps a quiet `MenuButton` in the status bar's classes: `label` is the button's content, and
 * `children` are shown in its menu.
 */
import type { ReactNode } from 'react'
import { MenuButton } from '../../controls/overlays/Menu'

interface StatusMenuProps {
  label: ReactNode
  title: string
  children: ReactNode
}

/** A status bar item that opens a menu. */
export function StatusMenu({ label, title, children }: StatusMenuProps) {
  return (
    <MenuButton kind="quiet" className="status-item" menuClass="status-menu" title={title} menu={children}>
      {label}
    </MenuButton>
  )
}
