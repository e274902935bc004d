/*
 * Listens for Ctrl+Tab or Cmd+Tab on the whole document and moves the active tab by one step,
 * wrapping at both ends.
 */
import { useEffect, type RefObject } from 'react'
import { useTabs } from '../tabs/useTabs'

/** Switches tabs with Ctrl+Tab while the editor is visible. The menu handles all other shortcuts. */
export function useTabKeys(area: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // An event that another handler has already dealt with is left alone.
      const isOurs = event.key === 'Tab' && (event.ctrlKey || event.metaKey) && !event.defaultPrevented
      if (!isOurs || !area.current?.checkVisibility()) return
      event.preventDefault()
      showNeighbour(event.shiftKey ? -1 : 1)
    }
    document.addEventListener('keydown', onKey)
    return () => document.removeEventListener('keydown', onKey)
  }, [area])
}

function showNeighbour(step: 1 | -1): void {
  const { tabs, activeTabId } = useTabs.getState()
  const at = tabs.findIndex(({ id }) => id === activeTabId)
  // With three tabs, a step forward from index 2 gives 3 % 3 = 0. A step back from index 0 gives
  // -1, which at() reads as the last tab. Without tabs the result is undefined.
  const next = tabs.at((at + step) % tabs.length)
  if (next) useTabs.setState({ activeTabId: next.id })
}
