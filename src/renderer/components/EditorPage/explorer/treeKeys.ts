/*
 * Turns a key press in the file tree into a move of the current entry, an action on it or a search
 * by typed letters, tried in that order. The current entry, the selection and the unfolded folders
 * are read from their stores at each press; only the typed letters are kept here. A press that
 * fits none of the three returns before preventDefault, so its usual effect remains.
 */
import type { KeyboardEvent } from 'react'
import { parentOf } from '../../../fileTypes/paths'
import { copyPaths } from './actions/copyPaths'
import { deleteEntries, startRenaming } from './actions/entries'
import { openEntry } from './actions/openEntry'
import type { EntryRow } from './tree/rows'
import {
  currentEntry,
  entriesShown,
  entriesForCommand,
  select,
  selectTo,
  useSelection,
} from './tree/selection'
import { clearClipboard } from './actions/transfer'
import { fold, unfold, useTree } from './tree/useTree'

const PAGE_ROWS = 20
/** Letters typed within this time belong to the same search. */
const WORD_MS = 700

/**
 * A step may point outside the list, as move brings the result back into range.
 */
const STEPS: Record<string, (at: number, count: number) => number> = {
  ArrowDown: (at) => at + 1,
  ArrowUp: (at) => at - 1,
  PageDown: (at) => at + PAGE_ROWS,
  PageUp: (at) => at - PAGE_ROWS,
  Home: () => 0,
  End: (_, count) => count - 1,
}

/** Actions by key with modifiers. "Mod" is Cmd on macOS and Ctrl elsewhere. */
const ACTIONS: Record<string, (entry: EntryRow) => unknown> = {
  Enter: openEntry,
  ' ': openEntry,
  F2: ({ path }) => startRenaming(path),
  Delete: ({ path }) => deleteEntries(entriesForCommand(path)),
  'Mod+Backspace': ({ path }) => deleteEntries(entriesForCommand(path)),
  'Mod+Alt+c': ({ path }) => copyPaths(entriesForCommand(path)),
  'Mod+Alt+Shift+c': ({ path }) => copyPaths(entriesForCommand(path), true),
  'Mod+a': selectAll,
  Escape: clearClipboard,
  ArrowRight: stepIn,
  ArrowLeft: stepOut,
}

/** Handles the keys of the file tree. */
export function onTreeKey(event: KeyboardEvent): void {
  const entry = currentEntry()
  const step = STEPS[event.key]
  const action = ACTIONS[nameOfKeys(event)]
  // With Mod held, a step key isn't a move: Mod+ArrowDown has no action either, so it is left
  // alone.
  if (step && !isCommand(event)) move(step, event.shiftKey)
  else if (action && entry) void action(entry)
  else if (event.key.length !== 1 || isCommand(event) || event.altKey) return
  else findByLetters(event.key)
  event.preventDefault()
}

export const isCommand = ({ metaKey, ctrlKey }: { metaKey: boolean; ctrlKey: boolean }): boolean =>
  hostApi.platform === 'darwin' ? metaKey : ctrlKey

function nameOfKeys(event: KeyboardEvent): string {
  // The order must be that of the names in ACTIONS: Cmd+Alt+Shift+C on macOS gives
  // "Mod+Alt+Shift+c".
  const modifiers = [isCommand(event) && 'Mod', event.altKey && 'Alt', event.shiftKey && 'Shift']
  // With Alt, macOS reports another letter in `event.key`.
  const key = /^Key(.)$/.exec(event.code)?.[1]?.toLowerCase() ?? event.key
  return [...modifiers.filter(Boolean), key].join('+')
}

function move(step: (at: number, count: number) => number, isRange: boolean): void {
  const entries = entriesShown()
  const at = entries.findIndex(({ path }) => path === useSelection.getState().current)
  // In 50 rows, PageDown at index 45 gives 65, which becomes 49. Without a current entry `at` is
  // -1, so ArrowDown picks the first row. An empty list gives index -1, and nothing is selected.
  const next = entries[Math.min(Math.max(step(at, entries.length), 0), entries.length - 1)]
  if (next) (isRange ? selectTo : select)(next.path)
}

function selectAll(): void {
  useSelection.setState({ selected: new Set(entriesShown().map(({ path }) => path)) })
}

/**
 * The first press unfolds a folder, the next one goes to its first child.
 */
function stepIn({ kind, path }: EntryRow): void {
  if (kind === 'file') return
  if (!useTree.getState().unfolded.has(path)) return void unfold(path)
  const entries = entriesShown()
  const next = entries[entries.findIndex((entry) => entry.path === path) + 1]
  // In an unfolded folder without rows of its own, the next row lies outside it and must not be
  // selected.
  if (next && parentOf(next.path) === path) select(next.path)
}

function stepOut({ path }: EntryRow): void {
  const { unfolded, root } = useTree.getState()
  if (unfolded.has(path)) fold(path)
  else if (parentOf(path) !== root) select(parentOf(path))
}

let letters = ''
let typedAt = 0

/** Selects the next entry whose name starts with the typed letters. */
function findByLetters(letter: string): void {
  const isNewWord = Date.now() - typedAt > WORD_MS
  typedAt = Date.now()
  letters = (isNewWord ? '' : letters) + letter.toLowerCase()
  const entries = entriesShown()
  // A new word starts after the current row, so repeating a letter slowly goes from match to
  // match. A longer word starts at the current row, which stays selected if it still fits.
  // Appending the whole list makes the search wrap around.
  const at = entries.findIndex(({ path }) => path === useSelection.getState().current) + (isNewWord ? 1 : 0)
  const found = [...entries.slice(at), ...entries].find(({ name }) => name.toLowerCase().startsWith(letters))
  if (found) select(found.path)
}
