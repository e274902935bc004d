import { useEffect, useState } from 'react'
import { useIsClear } from '../controls/layout/keepClear'
import { bodyAt, home, inWindow, type Place } from './place'
import { storedPlace, storePlace } from './remembered'

/** Where it is: in its corner, until the user puts it elsewhere. */
export function usePlace() {
  const [chosen, setChosen] = useState(storedPlace)
  useDrawnOnResize()
  const place = chosen ? inWindow(chosen) : home()
  return {
    place,
    /** It would cover what is worked in, and makes way. */
    isInWay: useIsClear(bodyAt(place)) === false,
    move: setChosen as (place: Place) => void,
    /** Without one it goes back to its corner. */
    keep(place: Place | undefined) {
      setChosen(place)
      storePlace(place)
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
