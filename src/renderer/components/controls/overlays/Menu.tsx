import { useEffect, useId, useRef, useState, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import { Button, type ButtonProps } from '../buttons/Button'
import { moveFocus } from '../lists/moveFocus'
import { placePopover } from './placePopover'
import './menu.css'

interface MenuButtonProps extends ButtonProps {
  /** `MenuItem`s, with `hr` between groups and `h3` as headings. */
  menu: ReactNode
  menuClass?: string
  /** Called when the menu opens. */
  onOpen?(): void
}

/** A button that opens a menu. Choosing an item closes it. The items are only rendered while it is open. */
export function MenuButton({ menu, menuClass = '', onOpen, ...button }: MenuButtonProps) {
  const id = useId()
  const [isOpen, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)
  const list = useRef<HTMLDivElement>(null)
  // The items may be loaded after the menu was opened.
  useEffect(() => {
    const isOpen = list.current?.matches(':popover-open')
    if (isOpen && document.activeElement === trigger.current) focusEntry(list.current!)
  })
  return (
    <>
      <Button ref={trigger} aria-haspopup="menu" popoverTarget={id} {...button} />
      <div
        ref={list}
        id={id}
        className={`popup-menu ${menuClass}`}
        popover="auto"
        role="menu"
        onBeforeToggle={({ newState, currentTarget }) => {
          if (newState !== 'open') return
          flushSync(() => setOpen(true)) // `onToggle` moves the focus to an item
          placePopover(currentTarget, trigger.current!)
        }}
        onToggle={({ newState, currentTarget }) => {
          if (newState !== 'open') return setOpen(false)
          focusEntry(currentTarget)
          onOpen?.()
        }}
        onClick={({ currentTarget }) => currentTarget.hidePopover()}
        onKeyDown={(event) => (event.key === 'Tab' ? event.currentTarget.hidePopover() : moveFocus(event))}
      >
        {isOpen && menu}
      </div>
    </>
  )
}

interface IconMenuButtonProps extends MenuButtonProps {
  icon: IconName
  /** The accessible name and tooltip. */
  label: string
}

export const IconMenuButton = ({ label, ...button }: IconMenuButtonProps) => (
  <MenuButton kind="quiet" className="icon-button" title={label} aria-label={label} {...button} />
)

function focusEntry(menu: HTMLElement): void {
  const current = menu.querySelector<HTMLElement>('[aria-current]')
  ;(current ?? menu.querySelector('button'))?.focus()
}

interface MenuItemProps {
  icon?: IconName
  /** Shown instead of an icon. */
  mark?: ReactNode
  label: ReactNode
  /** A second, smaller line. */
  detail?: string
  /** Shown at the end of the line, such as a number or a shortcut. */
  value?: string
  /** Additional information, shown as a tooltip. */
  info?: string
  isCurrent?: boolean
  isDanger?: boolean
  /** Why the item is disabled, shown as a tooltip. */
  unavailable?: string
  onChoose?(): void
}

export function MenuItem(item: MenuItemProps) {
  const { icon, mark, label, detail, value, info, isCurrent, isDanger, unavailable, onChoose } = item
  return (
    <button
      type="button"
      role="menuitem"
      aria-current={isCurrent || undefined}
      data-danger={isDanger || undefined}
      disabled={unavailable !== undefined}
      title={unavailable}
      onClick={onChoose}
    >
      {icon && <Icon name={icon} size={15} />}
      {mark}
      <span>
        {label}
        {detail && <small>{detail}</small>}
      </span>
      {value && <data>{value}</data>}
      {info && (
        <i className="menu-info" title={info}>
          ⓘ
        </i>
      )}
    </button>
  )
}
