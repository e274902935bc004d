import { useEffect } from 'react'
import type { MenuState } from '../../../../shared/hostApi/window'

/** The menu's entries follow this, while `isOn`. */
export function useMenuState(state: Partial<MenuState>, isOn = true): void {
  const text = JSON.stringify(state)
  useEffect(() => {
    if (isOn) void window.hostApi?.menu.updateState(JSON.parse(text) as typeof state)
  }, [text, isOn])
}
