/*
 * A button with a popup menu, built on the browser's popover. The button refers to the popover by
 * id, so the browser itself opens it and closes it on Escape or a click outside. Before each
 * toggle the menu is placed by the button's rectangle, and once open it focuses its first button.
 * A click on an item runs the item's handler first, then bubbles to the popover and closes it.
 */
import { useId, useRef, type ReactNode } from 'react'
import { Icon } from '../../theme/Icon'
import type { IconName } from '../../theme/icons'
import { Button, type ButtonProps } from './Button'
import { moveFocus } from './moveFocus'
import './menu.css'

interface MenuButtonProps extends ButtonProps {
  /** `MenuItem`s, with `hr` between groups. */
  menu: ReactNode
}

/** A button that opens a menu. The menu closes when something in it is chosen. */
export function MenuButton({ menu, ...button }: MenuButtonProps) {
  const id = useId()
  const trigger = useRef<HTMLButtonElement>(null)
  return (
    <>
      <Button ref={trigger} aria-haspopup="menu" popoverTarget={id} {...button} />
      <div
        id={id}
        className="popup-menu"
        popover="auto"
        role="menu"
        onBeforeToggle={({ currentTarget }) => place(currentTarget, trigger.current!)}
        onToggle={({ newState, currentTarget }) =>
          newState === 'open' && currentTarget.querySelector('button')?.focus()
        }
        onClick={({ currentTarget }) => currentTarget.hidePopover()}
        onKeyDown={(event) => (event.key === 'Tab' ? event.currentTarget.hidePopover() : moveFocus(event))}
      >
        {menu}
      </div>
    </>
  )
}

interface MenuItemProps {
  icon?: IconName
  label: string
  /** A second, smaller line. */
  detail?: string
  isCurrent?: boolean
  isDanger?: boolean
  onChoose(): void
}

export function MenuItem({ icon, label, detail, isCurrent, isDanger, onChoose }: MenuItemProps) {
  return (
    <button
      type="button"
      role="menuitem"
      aria-current={isCurrent || undefined}
      data-danger={isDanger || undefined}
      onClick={onChoose}
    >
      {icon && <Icon name={icon} size={15} />}
      <span>
        {label}
        {detail && <small>{detail}</small>}
      </span>
    </button>
  )
}

const GAP_PX = 6

/** Above or below its button, and to that side where there is more room. */
function place(menu: HTMLElement, button: HTMLElement): void {
  const { left, right, top, bottom, width } = button.getBoundingClientRect()
  // Compares the button's middle with the window's, both doubled: top 500 and bottom 530 in a
  // height of 800 give 1030 > 800, so the menu opens above.
  const isLow = top + bottom > innerHeight
  const isRight = left + right > innerWidth
  // The inset goes top, right, bottom, left. In that example bottom is 800 - 500 + 6 = 306px, and
  // the height is at most 500 - 12 = 488px, which leaves one gap at the button and one at the
  // window's edge.
  Object.assign(menu.style, {
    inset: [
      isLow ? 'auto' : `${bottom + GAP_PX}px`,
      isRight ? `${innerWidth - right}px` : 'auto',
      isLow ? `${innerHeight - top + GAP_PX}px` : 'auto',
      isRight ? 'auto' : `${left}px`,
    ].join(' '),
    minWidth: `${width}px`,
    maxHeight: `${(isLow ? top : innerHeight - bottom) - 2 * GAP_PX}px`,
  })
}
