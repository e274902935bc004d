import type { ReactNode } from 'react'
import { MenuButton } from '../../controls/overlays/Menu'

interface StatusMenuProps {
  label: ReactNode
  title: string
  children: ReactNode
}

/** An item of the status bar that opens a list. */
export function StatusMenu({ label, title, children }: StatusMenuProps) {
  return (
    <MenuButton kind="quiet" className="status-item" menuClass="status-menu" title={title} menu={children}>
      {label}
    </MenuButton>
  )
}
