import { create } from 'zustand'
import { liesInOneOf } from '../../../../fileTypes/paths'
import { isEntry, rowsOf, type EntryRow } from './rows'
import { useTree } from './useTree'

interface Selection {
  /** The paths of the marked entries. */
  selected: Set<string>
  /** The entry that the keys start from. */
  current: string | null
  /** Where a range begins. */
  anchor: string | null
  /** The entry that was to be shown: it lights up for a moment. */
  revealed: string | null
}

export const useSelection = create<Selection>()(() => ({
  selected: new Set(),
  current: null,
  anchor: null,
  revealed: null,
}))

export const entriesShown = (): EntryRow[] => rowsOf(useTree.getState()).filter(isEntry)

export const currentEntry = (): EntryRow | undefined => {
  const { current } = useSelection.getState()
  return entriesShown().find(({ path }) => path === current)
}

/** Marks these, and nothing else. */
export function select(...paths: string[]): void {
  const current = paths.at(-1) ?? null
  useSelection.setState({ selected: new Set(paths), current, anchor: current })
}

export function toggleSelected(path: string): void {
  useSelection.setState(({ selected }) => {
    const rest = [...selected].filter((other) => other !== path)
    return { selected: new Set(selected.has(path) ? rest : [...rest, path]), current: path, anchor: path }
  })
}

/** Marks all from where the last range began. */
export function selectTo(path: string): void {
  const paths = entriesShown().map((row) => row.path)
  const { anchor } = useSelection.getState()
  const ends = [paths.indexOf(anchor ?? path), paths.indexOf(path)].sort((a, b) => a - b) as [number, number]
  useSelection.setState({ selected: new Set(paths.slice(Math.max(0, ends[0]), ends[1] + 1)), current: path })
}

/**
 * What an action on an entry is meant for: all marked ones in sight, if it is one of them. What lies in a marked folder
 * goes with that.
 */
export function meantBy(path: string): EntryRow[] {
  const { selected } = useSelection.getState()
  const isMeant = selected.has(path)
    ? (row: EntryRow) => selected.has(row.path) && !liesInOneOf(selected, row.path)
    : (row: EntryRow) => row.path === path
  return entriesShown().filter(isMeant)
}
