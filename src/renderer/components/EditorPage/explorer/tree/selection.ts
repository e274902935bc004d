import { create } from 'zustand'
import { isInsideAny } from '../../../../fileTypes/paths'
import { isEntry, rowsOf, type EntryRow } from './rows'
import { useTree } from './useTree'

interface Selection {
  /** The paths of the selected entries. */
  selected: Set<string>
  /** The entry that has the keyboard focus. */
  current: string | null
  /** The other end of a range selection. */
  anchor: string | null
  /** An entry that is highlighted for a moment after it was revealed. */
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

/** Selects only these entries. */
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

/** Selects all entries between the anchor and this one. */
export function selectTo(path: string): void {
  const paths = entriesShown().map((row) => row.path)
  const { anchor } = useSelection.getState()
  const ends = [paths.indexOf(anchor ?? path), paths.indexOf(path)].sort((a, b) => a - b) as [number, number]
  useSelection.setState({ selected: new Set(paths.slice(Math.max(0, ends[0]), ends[1] + 1)), current: path })
}

/**
 * Returns the entries that a command on `path` applies to: all visible selected
 * ones if `path` is selected, else only that one. Entries inside a selected
 * folder are left out, because the command on the folder includes them.
 */
export function entriesForCommand(path: string): EntryRow[] {
  const { selected } = useSelection.getState()
  const isMeant = selected.has(path)
    ? (row: EntryRow) => selected.has(row.path) && !isInsideAny(selected, row.path)
    : (row: EntryRow) => row.path === path
  return entriesShown().filter(isMeant)
}
