import { useSyncExternalStore } from 'react'

const HIDDEN = 'quorvel_mascot_hidden'

const isMascotShown = (): boolean => localStorage.getItem(HIDDEN) !== '1'

/** Whether 小栖 keeps company, in every window. */
export const useMascotShown = (): boolean => useSyncExternalStore(onStorageChange, isMascotShown)

export function showMascot(isShown: boolean): void {
  if (isShown) localStorage.removeItem(HIDDEN)
  else localStorage.setItem(HIDDEN, '1')
  dispatchEvent(new StorageEvent('storage', { key: HIDDEN })) // which only other windows get by themselves
}

function onStorageChange(listener: () => void) {
  addEventListener('storage', listener)
  return () => removeEventListener('storage', listener)
}
