import { useEffect, useState } from 'react'
import { create } from 'zustand'

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

const usePlaces = create<readonly Element[]>()(() => [])

/** For `ref`: a place that is worked in, which nothing that floats over the page may cover. */
export function keepClear(element: Element | null): (() => void) | undefined {
  if (!element) return undefined
  usePlaces.setState((places) => [...places, element], true)
  return () => usePlaces.setState((places) => places.filter((place) => place !== element), true)
}

export const isClear = (box: Box): boolean =>
  usePlaces.getState().every((place) => {
    const { left, top, right, bottom } = place.getBoundingClientRect()
    return left >= box.x + box.width || right <= box.x || top >= box.y + box.height || bottom <= box.y
  })

/**
 * Whether the box covers none of them, whatever moves, comes or goes. Whoever asks draws again when the
 * window has another size.
 */
export function useIsClear({ x, y, width, height }: Box): boolean {
  const places = usePlaces()
  const [clear, setClear] = useState(true)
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
    for (const place of places) observer.observe(place)
    return () => observer.disconnect()
  }, [places, rootMargin])
  return places.length === 0 || clear
}
