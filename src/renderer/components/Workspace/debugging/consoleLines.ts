import { create } from 'zustand'
import type { DebugOutputEvent } from '../../../../shared/hostApi/debug'

interface Piece {
  id: number
  /** With its own line ends. */
  text: string
  type: DebugOutputEvent['type'] | 'input'
}

const mostPieces = 2000
const mostLetters = 20_000
let lastId = 0

/** What debugged programs print, and what was asked of them. */
export const useDebugConsole = create<{ pieces: Piece[] }>()(() => ({ pieces: [] }))

let waiting: Piece[] = []

/** Shown with the next frame: a program may print faster than anyone can draw. */
export function appendDebugOutput(text: string, type: Piece['type']): void {
  if (waiting.length === 0) requestAnimationFrame(show)
  waiting.push({ id: ++lastId, text: text.slice(-mostLetters), type })
  if (waiting.length > mostPieces) waiting.splice(0, waiting.length - mostPieces)
}

export const clearDebugConsole = (): void => useDebugConsole.setState({ pieces: [] })

function show(): void {
  const fresh = waiting
  waiting = []
  useDebugConsole.setState(({ pieces }) => ({ pieces: [...pieces, ...fresh].slice(-mostPieces) }))
}
