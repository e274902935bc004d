import { useSyncExternalStore } from 'react'

const HIDDEN = 'quorvel_mascot_hidden'

const isMascotShown = (): boolean => localStorage.getItem(HIDDEN) !== '1'

/** Returns whether the mascot 小栖 is shown. The setting applies to all windows. */
export const useMascotShown = (): boolean => useSyncExternalStore(onStorageChange, isMascotShown)

export function showMascot(isShown: boolean): void {
  if (isShown) localStorage.removeItem(HIDDEN)
  else localStorage.setItem(HIDDEN, '1')
  // The browser sends this event only to other windows.
  dispatchEvent(new StorageEvent('storage', { key: HIDDEN }))
}

function onStorageChange(listener: () => void) {
  addEventListener('storage', listener)
  return () => removeEventListener('storage', listener)
}
