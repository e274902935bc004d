import { useLayoutEffect, useRef, useState, type ComponentProps, type ReactNode, type RefObject } from 'react'
import './virtualList.css'

/** Drawn above and below what is in sight, so that no fast scrolling outruns them. */
const MORE_ROWS = 12

interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'children' | 'ref'> {
  items: Item[]
  /** All rows are of one height. */
  rowHeight: number
  ref?: RefObject<HTMLDivElement | null>
  /** Draws a row; its key is the item's own. */
  children(item: Item, index: number): ReactNode
}

/** A list of any length: only the rows in sight are drawn. */
export function VirtualList<Item>({
  items,
  rowHeight,
  ref,
  className = '',
  children,
  ...rest
}: VirtualListProps<Item>) {
  const own = useRef<HTMLDivElement>(null)
  const list = ref ?? own
  const [{ from, to }, setRange] = useState({ from: 0, to: 0 })
  useLayoutEffect(() => {
    const element = list.current!
    const look = () => {
      const { scrollTop, clientHeight } = element
      // In steps, so that most frames of a scroll draw nothing anew.
      const step = Math.floor(scrollTop / rowHeight / MORE_ROWS) * MORE_ROWS
      const range = {
        from: Math.max(0, step - MORE_ROWS),
        to: step + 2 * MORE_ROWS + Math.ceil(clientHeight / rowHeight),
      }
      setRange((last) => (last.from === range.from && last.to === range.to ? last : range))
    }
    const sizes = new ResizeObserver(look)
    sizes.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [list, rowHeight])
  return (
    <div ref={list} className={`virtual-list ${className}`} {...rest}>
      <div role="none" style={{ height: items.length * rowHeight }}>
        <div role="none" style={{ translate: `0 ${from * rowHeight}px` }}>
          {items.slice(from, to).map((item, at) => children(item, from + at))}
        </div>
      </div>
    </div>
  )
}

/** Scrolls just far enough for a row to be in sight, or until it stands in the middle. */
export function scrollToRow(list: HTMLElement, index: number, rowHeight: number, toMiddle = false): void {
  const top = index * rowHeight
  const { scrollTop, clientHeight } = list
  if (toMiddle) list.scrollTop = top - (clientHeight - rowHeight) / 2
  else if (top < scrollTop) list.scrollTop = top
  else if (top + rowHeight > scrollTop + clientHeight) list.scrollTop = top + rowHeight - clientHeight
}
