import { useEffect, useState } from 'react'
import { isClear, useIsClear } from '../controls/layout/keepClear'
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
    isInWay: !useIsClear(bodyAt(place)),
    move: setChosen as (place: Place) => void,
    /** Whether it stays there. Where it would cover what is worked in, it goes back to where it came from. */
    drop(place: Place): boolean {
      const isFree = isClear(bodyAt(place))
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
