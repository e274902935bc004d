import { useEffect } from 'react'
import type { MenuState } from '../../../../shared/hostApi/window'

/** Sends the state that the menu depends on to the main process, while `isOn` is true. */
export function useMenuState(state: Partial<MenuState>, isOn = true): void {
  const text = JSON.stringify(state)
  useEffect(() => {
    if (isOn) void window.hostApi?.menu.updateState(JSON.parse(text) as typeof state)
  }, [text, isOn])
}
