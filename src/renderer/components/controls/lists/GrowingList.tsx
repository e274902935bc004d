import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'

const ROWS_AT_ONCE = 60
const AHEAD = '600px'

interface GrowingListProps<Item> {
  items: Item[]
  renderItem(item: Item): ReactNode
}

/** Renders a long list in steps: more rows are added when the user scrolls near the end. */
export function GrowingList<Item>({ items, renderItem }: GrowingListProps<Item>) {
  const [count, setCount] = useState(ROWS_AT_ONCE)
  return (
    <>
      {items.slice(0, count).map(renderItem)}
      {count < items.length && <End key={count} onNear={() => setCount(count + ROWS_AT_ONCE)} />}
    </>
  )
}

/** Calls `onNear` when the end of the list is nearly visible. */
function End({ onNear }: { onNear(): void }) {
  const element = useRef<HTMLDivElement>(null)
  const handleNear = useEffectEvent(onNear)
  useEffect(() => {
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && handleNear(), {
      scrollMargin: AHEAD,
    })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [])
  return <div ref={element} />
}
