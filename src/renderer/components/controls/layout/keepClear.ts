import { useEffect, useState, useSyncExternalStore } from 'react'

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

let places: readonly Element[] = []
const listeners = new Set<() => void>()

function setPlaces(next: readonly Element[]): void {
  places = next
  for (const tell of listeners) tell()
}

/** For `ref`: a place that is worked in, which nothing that floats over the page may cover. */
export function keepClear(element: Element | null): (() => void) | undefined {
  if (!element) return undefined
  setPlaces([...places, element])
  return () => setPlaces(places.filter((place) => place !== element))
}

export const isClear = (box: Box): boolean =>
  places.every((place) => {
    const { left, top, right, bottom } = place.getBoundingClientRect()
    return left >= box.x + box.width || right <= box.x || top >= box.y + box.height || bottom <= box.y
  })

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/**
 * Whether the box covers none of them, whatever moves, comes or goes. Unknown until it has been looked at. Whoever
 * asks draws again when the window has another size.
 */
export function useIsClear({ x, y, width, height }: Box): boolean | undefined {
  const watched = useSyncExternalStore(subscribe, () => places)
  const [clear, setClear] = useState<boolean>()
  // The window, cut down to the box: its edge counts as in it.
  const rootMargin = [y, innerWidth - x - width, innerHeight - y - height, x]
    .map((px) => `${-px - 1}px`)
    .join(' ')
  useEffect(() => {
    const covered = new Set<Element>()
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          if (isIntersecting) covered.add(target)
          else covered.delete(target)
        }
        setClear(covered.size === 0)
      },
      { rootMargin },
    )
    for (const place of watched) observer.observe(place)
    return () => observer.disconnect()
  }, [watched, rootMargin])
  return watched.length === 0 ? true : clear
}
