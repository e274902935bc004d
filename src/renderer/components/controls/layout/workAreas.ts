import { useEffect, useState } from 'react'
import { create } from 'zustand'

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

const usePlaces = create<readonly Element[]>()(() => [])

/** A `ref` callback that marks an element as a work area, which floating elements must not cover. */
export function workAreaRef(element: Element | null): (() => void) | undefined {
  if (!element) return undefined
  usePlaces.setState((places) => [...places, element], true)
  return () => usePlaces.setState((places) => places.filter((place) => place !== element), true)
}

export const coversNoWorkArea = (box: Box): boolean =>
  usePlaces.getState().every((place) => {
    const { left, top, right, bottom } = place.getBoundingClientRect()
    return left >= box.x + box.width || right <= box.x || top >= box.y + box.height || bottom <= box.y
  })

/**
 * Returns whether a box covers no work area, and updates when elements move or change. The caller must render
 * again when the window is resized.
 */
export function useCoversNoWorkArea({ x, y, width, height }: Box): boolean {
  const places = usePlaces()
  const [clear, setClear] = useState(true)
  // The margins reduce the observed area to the box. One pixel is
  // subtracted because touching edges count as an intersection.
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
