/*
 * Keeps the mascot's few lasting facts in local storage: one-time flags, the chosen position and
 * the current tip.
 */
import { parseRecord } from '../../../shared/record'
import { TIPS } from './lines'
import type { Place } from './place'

const keyOf = (name: string) => `quorvel_mascot_${name}`

type Fact = 'welcomed' | 'dragged'

export const wasRemembered = (fact: Fact): boolean => localStorage.getItem(keyOf(fact)) === '1'

export const remember = (fact: Fact): void => localStorage.setItem(keyOf(fact), '1')

/** Returns the position that the user has chosen. */
export function storedPlace(): Place | undefined {
  // Missing or unreadable text gives an empty record, which then fails the number checks.
  const { x, y } = parseRecord(localStorage.getItem(keyOf('pos'))) ?? {}
  return typeof x === 'number' && typeof y === 'number' ? { x, y } : undefined
}

export function storePlace(place: Place | undefined): void {
  // No place means the default position, so the entry is removed instead of being stored as empty.
  if (place) localStorage.setItem(keyOf('pos'), JSON.stringify(place))
  else localStorage.removeItem(keyOf('pos'))
}

export function storedTip(): number {
  const index = parseInt(localStorage.getItem(keyOf('tip_index')) ?? '', 10)
  // Rejects NaN, negative numbers and indexes past the last tip, for instance after the list has
  // become shorter.
  return index in TIPS ? index : 0
}

export const storeTip = (index: number): void => localStorage.setItem(keyOf('tip_index'), String(index))
