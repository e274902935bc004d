import { useLayoutEffect, useRef, useState, type ComponentProps, type ReactNode, type RefObject } from 'react'
import './virtualList.css'

/** The number of additional rows above and below the visible ones, for fast scrolling. */
const MORE_ROWS = 12

interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'children' | 'ref'> {
  items: Item[]
  /** All rows must have this height. */
  rowHeight: number
  ref?: RefObject<HTMLDivElement | null>
  /** Renders a row. It must set the item's `key`. */
  children(item: Item, index: number): ReactNode
}

/** A list that only renders its visible rows. */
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
    const updateRange = () => {
      const { scrollTop, clientHeight } = element
      // Change the range in steps, so that most scroll events don't render anything.
      const step = Math.floor(scrollTop / rowHeight / MORE_ROWS) * MORE_ROWS
      const range = {
        from: Math.max(0, step - MORE_ROWS),
        to: step + 2 * MORE_ROWS + Math.ceil(clientHeight / rowHeight),
      }
      setRange((last) => (last.from === range.from && last.to === range.to ? last : range))
    }
    const sizes = new ResizeObserver(updateRange)
    sizes.observe(element)
    element.addEventListener('scroll', updateRange, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', updateRange)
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

/** Scrolls until a row is visible, or to the middle of the list. */
export function scrollToRow(list: HTMLElement, index: number, rowHeight: number, toMiddle = false): void {
  const top = index * rowHeight
  const { scrollTop, clientHeight } = list
  if (toMiddle) list.scrollTop = top - (clientHeight - rowHeight) / 2
  else if (top < scrollTop) list.scrollTop = top
  else if (top + rowHeight > scrollTop + clientHeight) list.scrollTop = top + rowHeight - clientHeight
}
