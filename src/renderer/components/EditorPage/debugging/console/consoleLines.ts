import { create } from 'zustand'
import type { DebugOutputEvent } from '../../../../../shared/hostApi/debug'

interface Piece {
  id: number
  /** Includes its own line breaks. */
  text: string
  type: DebugOutputEvent['type'] | 'input'
}

/** The page lays out the whole console again with each new piece, so its length is limited. */
const MAX_CHARACTERS = 100_000
const MAX_PIECES = 1000
const DRAW_INTERVAL_MS = 50
let lastId = 0

/** The output of debugged programs, and the expressions that the user evaluated. */
export const useDebugConsole = create<{ pieces: Piece[] }>()(() => ({ pieces: [] }))

let waiting: Piece[] = []

/**
 * Adds output to the console. It is shown in batches,
 * because a program may print faster than the page can draw.
 */
export function appendDebugOutput(text: string, type: Piece['type']): void {
  if (waiting.length === 0) setTimeout(show, DRAW_INTERVAL_MS)
  waiting.push({ id: ++lastId, text: text.slice(-MAX_CHARACTERS), type })
  if (waiting.length > 2 * MAX_PIECES) waiting = lastOf(waiting)
}

export const clearDebugConsole = (): void => useDebugConsole.setState({ pieces: [] })

function show(): void {
  const added = waiting
  waiting = []
  useDebugConsole.setState(({ pieces }) => ({ pieces: lastOf([...pieces, ...added]) }))
}

/** Returns the last pieces, within the limits above. */
function lastOf(pieces: Piece[]): Piece[] {
  let length = 0
  const lastLeftOut = pieces.findLastIndex(({ text }) => (length += text.length) > MAX_CHARACTERS)
  return pieces.slice(Math.max(lastLeftOut + 1, pieces.length - MAX_PIECES))
}
