import { useEffect, useEffectEvent, useState } from 'react'
import { isTrue, remember } from './remembered'

const WELCOMED_AFTER_MS = 6000

/** Opens by itself for a newcomer, once there is room for it. Whoever has begun with something else is let be. */
export function useGuide(hasRoom: boolean): [isOpen: boolean, toggle: () => void] {
  const [wish, setWish] = useState<boolean>()
  const [isNew] = useState(() => !isTrue('welcomed'))
  const isByItself = wish === undefined && isNew && hasRoom
  const isOpen = wish ?? isByItself
  const toggle = () => {
    remember('welcomed')
    setWish(!isOpen)
  }

  const leave = useEffectEvent(toggle)
  useEffect(() => {
    if (!isByItself) return
    const onOther = ({ target }: Event) => (target as Element).closest('.mascot') || leave()
    const timer = setTimeout(remember, WELCOMED_AFTER_MS, 'welcomed')
    window.addEventListener('pointerdown', onOther, { capture: true })
    window.addEventListener('keydown', onOther, { capture: true })
    return () => {
      clearTimeout(timer)
      window.removeEventListener('pointerdown', onOther, { capture: true })
      window.removeEventListener('keydown', onOther, { capture: true })
    }
  }, [isByItself])
  return [isOpen, toggle]
}
