import { useEffect, useEffectEvent, useState } from 'react'
import { isTrue, remember } from './remembered'

const WELCOMED_AFTER_MS = 6000

/**
 * Opens by itself for a newcomer, once there is room for it. Whoever has begun with something else is let be. Escape
 * closes it wherever the focus is.
 */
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
    if (!isOpen) return
    const onInput = (event: PointerEvent | KeyboardEvent) => {
      const isEscape = 'key' in event && event.key === 'Escape'
      const isOther = isByItself && !(event.target as Element).closest('.mascot')
      if (isEscape || isOther) leave()
    }
    window.addEventListener('pointerdown', onInput, { capture: true })
    window.addEventListener('keydown', onInput, { capture: true })
    return () => {
      window.removeEventListener('pointerdown', onInput, { capture: true })
      window.removeEventListener('keydown', onInput, { capture: true })
    }
  }, [isOpen, isByItself])
  useEffect(() => {
    if (!isByItself) return
    const timer = setTimeout(remember, WELCOMED_AFTER_MS, 'welcomed')
    return () => clearTimeout(timer)
  }, [isByItself])
  return [isOpen, toggle]
}
