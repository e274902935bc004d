/*
 * Turns arrow keys, Home and End into focus moves among the matching elements inside the one that
 * handles the event.
 */
import type { KeyboardEvent } from 'react'

type Steps = Record<string, (at: number, count: number) => number>

const steps: Steps = {
  ArrowDown: (at, count) => (at + 1) % count,
  ArrowRight: (at, count) => (at + 1) % count,
  // An element that isn't in the list (-1) counts as the first: of 5 buttons, both lead to 4.
  ArrowUp: (at, count) => (Math.max(at, 0) - 1 + count) % count,
  ArrowLeft: (at, count) => (Math.max(at, 0) - 1 + count) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
}

/** Moves the focus between buttons with the arrow keys, starting at `from`. */
export function moveFocus(
  event: KeyboardEvent<HTMLElement>,
  selector = 'button:enabled',
  from = event.target as Element | null,
): void {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)]
  const next = steps[event.key]?.(buttons.indexOf(from as HTMLElement), buttons.length)
  // Other keys keep their default action.
  if (next === undefined) return
  event.preventDefault()
  buttons[next]?.focus()
}
