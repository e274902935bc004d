import { useEffect, useEffectEvent, useLayoutEffect, useRef, type ReactNode } from 'react'
import { moveFocus } from '../lists/moveFocus'
import './menu.css'

const MARGIN_PX = 8

interface ContextMenuProps {
  /** The pointer's position, usually the `onContextMenu` event. */
  at: { clientX: number; clientY: number }
  /** The accessible name. */
  label?: string
  onClose(): void
  /** `MenuItem`s, with `hr` between groups. */
  children: ReactNode
}

/**
 * A context menu, shown as long as it is mounted. Choosing an item or clicking elsewhere closes it. It can't
 * use `popover="auto"`, because releasing the mouse button that opened it would close it.
 */
export function ContextMenu({ at, label, onClose, children }: ContextMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  const close = useEffectEvent(onClose)

  useLayoutEffect(() => {
    const { current } = menu
    const before = document.activeElement
    current!.showPopover()
    return () => {
      const isFocusFree =
        document.activeElement === document.body || current!.contains(document.activeElement)
      if (isFocusFree && before instanceof HTMLElement) before.focus()
    }
  }, [])
  useLayoutEffect(() => {
    const place = () => {
      const { offsetWidth, offsetHeight, style } = menu.current!
      style.left = `${inWindow(at.clientX, innerWidth - offsetWidth)}px`
      style.top = `${inWindow(at.clientY, innerHeight - offsetHeight)}px`
    }
    place()
    menu.current!.querySelector('button')?.focus({ preventScroll: true })
    const growth = new ResizeObserver(place) // some items are added later
    growth.observe(menu.current!)
    return () => growth.disconnect()
  }, [at])
  useEffect(() => {
    const onPress = ({ target }: Event) => !menu.current!.contains(target as Node) && close()
    const onBlur = () => close()
    document.addEventListener('pointerdown', onPress, { capture: true })
    window.addEventListener('blur', onBlur)
    return () => {
      document.removeEventListener('pointerdown', onPress, { capture: true })
      window.removeEventListener('blur', onBlur)
    }
  }, [])

  return (
    <div
      ref={menu}
      className="popup-menu"
      popover="manual"
      role="menu"
      aria-label={label}
      onClick={onClose}
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={(event) => {
        event.stopPropagation() // the page must not handle these keys
        if (event.key === 'Escape' || event.key === 'Tab') onClose()
        else moveFocus(event)
      }}
    >
      {children}
    </div>
  )
}

const inWindow = (place: number, most: number) => Math.max(MARGIN_PX, Math.min(place, most - MARGIN_PX))
