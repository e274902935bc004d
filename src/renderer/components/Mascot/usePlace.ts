import { useEffect, useState } from 'react'
import { coversNoWorkArea, useCoversNoWorkArea } from '../controls/layout/workAreas'
import { bodyAt, home, inWindow, type Place } from './place'
import { storedPlace, storePlace } from './mascotStorage'

/** Returns the mascot's position: the one that the user has chosen, or the default one. */
export function usePlace() {
  const [chosen, setChosen] = useState(storedPlace)
  useDrawnOnResize()
  const place = chosen ? inWindow(chosen) : home()
  return {
    place,
    /** Whether the mascot would cover a work area and must move away. */
    isInWay: !useCoversNoWorkArea(bodyAt(place)),
    move: setChosen as (place: Place) => void,
    /**
     * Drops the mascot. Returns false if it would cover a work area; then it returns to its last position.
     */
    drop(place: Place): boolean {
      const isFree = coversNoWorkArea(bodyAt(place))
      if (isFree) storePlace(place)
      setChosen(storedPlace())
      return isFree
    },
    goHome() {
      storePlace(undefined)
      setChosen(undefined)
    },
  }
}

function useDrawnOnResize(): void {
  const [, draw] = useState({})
  useEffect(() => {
    const onResize = () => draw({})
    window.addEventListener('resize', onResize)
    return () => window.removeEventListener('resize', onResize)
  }, [])
}
