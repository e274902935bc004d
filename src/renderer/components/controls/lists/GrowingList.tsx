import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'

const ROWS_AT_ONCE = 60
const AHEAD = '600px'

interface GrowingListProps<Item> {
  items: Item[]
  renderItem(item: Item): ReactNode
}

/** More rows are drawn as the reader comes near the end of those that are there. */
export function GrowingList<Item>({ items, renderItem }: GrowingListProps<Item>) {
  const [count, setCount] = useState(ROWS_AT_ONCE)
  return (
    <>
      {items.slice(0, count).map(renderItem)}
      {count < items.length && <End key={count} onNear={() => setCount(count + ROWS_AT_ONCE)} />}
    </>
  )
}

/** Tells once when it comes near the part of the list that is seen. */
function End({ onNear }: { onNear(): void }) {
  const element = useRef<HTMLDivElement>(null)
  const tell = useEffectEvent(onNear)
  useEffect(() => {
    const look = ([entry]: IntersectionObserverEntry[]) => entry?.isIntersecting && tell()
    const observer = new IntersectionObserver(look, { scrollMargin: AHEAD })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [])
  return <div ref={element} />
}
