import { useEffect, useEffectEvent, useLayoutEffect, useRef, type ReactNode } from 'react'
import { moveFocus } from '../lists/moveFocus'
import './menu.css'

const MARGIN_PX = 8

interface ContextMenuProps {
  /** Where the pointer was: the event that opens it, `onContextMenu`'s. */
  at: { clientX: number; clientY: number }
  /** Read out. */
  label?: string
  onClose(): void
  /** `MenuItem`s, with `hr` between groups. */
  children: ReactNode
}

/**
 * The menu of a right click, for as long as it is drawn. Whatever is chosen closes it, as does a press elsewhere.
 * Not a popover of the browser's "auto" kind: the release of the very press that opens it would close it.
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
    const growth = new ResizeObserver(place) // some items come later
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
        event.stopPropagation() // the page below has keys of its own
        if (event.key === 'Escape' || event.key === 'Tab') onClose()
        else moveFocus(event)
      }}
    >
      {children}
    </div>
  )
}

const inWindow = (place: number, most: number) => Math.max(MARGIN_PX, Math.min(place, most - MARGIN_PX))
