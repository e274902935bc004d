import { useState, type ReactNode } from 'react'
import { Button } from './buttons/Button'

interface LongListProps<Item> {
  items: readonly Item[]
  atOnce: number
  /** The Chinese unit of the items for the "more" button, such as "个文件". */
  unit: string
  children: (item: Item, at: number) => ReactNode
}

/** Shows the first items of a list, and more of them with each click. */
export function LongList<Item>({ items, atOnce, unit, children }: LongListProps<Item>) {
  const [most, setMost] = useState(atOnce)
  return (
    <>
      {items.slice(0, most).map(children)}
      {items.length > most && (
        <Button kind="quiet" onClick={() => setMost(most + 4 * atOnce)}>
          还有 {items.length - most} {unit}
        </Button>
      )}
    </>
  )
}
