import { create } from 'zustand'
import type { DebugOutputEvent } from '../../../../../shared/hostApi/debug'

interface Piece {
  id: number
  /** With its own line ends. */
  text: string
  type: DebugOutputEvent['type'] | 'input'
}

/** The page has to lay out all that is shown with each piece that comes. */
const mostLetters = 100_000
const mostPieces = 1000
const drawnEveryMs = 50
let lastId = 0

/** What debugged programs print, and what was asked of them. */
export const useDebugConsole = create<{ pieces: Piece[] }>()(() => ({ pieces: [] }))

let waiting: Piece[] = []

/** Shown a moment later: a program may print faster than anyone can draw. */
export function appendDebugOutput(text: string, type: Piece['type']): void {
  if (waiting.length === 0) setTimeout(show, drawnEveryMs)
  waiting.push({ id: ++lastId, text: text.slice(-mostLetters), type })
  if (waiting.length > 2 * mostPieces) waiting = lastOf(waiting)
}

export const clearDebugConsole = (): void => useDebugConsole.setState({ pieces: [] })

function show(): void {
  const fresh = waiting
  waiting = []
  useDebugConsole.setState(({ pieces }) => ({ pieces: lastOf([...pieces, ...fresh]) }))
}

/** As many as are shown. */
function lastOf(pieces: Piece[]): Piece[] {
  let letters = 0
  const tooMuch = pieces.findLastIndex(({ text }) => (letters += text.length) > mostLetters)
  return pieces.slice(Math.max(tooMuch + 1, pieces.length - mostPieces))
}
