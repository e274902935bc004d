import { useEffect, useState } from 'react'

/** Opens and closes the tips. Escape closes them wherever the focus is. */
export function useGuide(): [isOpen: boolean, toggle: () => void] {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    if (!isOpen) return
    const onKey = ({ key }: KeyboardEvent) => key === 'Escape' && setOpen(false)
    window.addEventListener('keydown', onKey, { capture: true })
    return () => window.removeEventListener('keydown', onKey, { capture: true })
  }, [isOpen])
  return [isOpen, () => setOpen(!isOpen)]
}
