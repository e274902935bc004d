import type { KeyboardEvent } from 'react'

type Steps = Record<string, (at: number, count: number) => number>

const steps: Steps = {
  ArrowDown: (at, count) => (at + 1) % count,
  ArrowRight: (at, count) => (at + 1) % count,
  ArrowUp: (at, count) => (Math.max(at, 0) - 1 + count) % count,
  ArrowLeft: (at, count) => (Math.max(at, 0) - 1 + count) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
}

/** Moves the focus between buttons with the arrow keys. */
export function moveFocus(event: KeyboardEvent<HTMLElement>, selector = 'button:enabled'): void {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)]
  const next = steps[event.key]?.(buttons.indexOf(event.target as HTMLElement), buttons.length)
  if (next === undefined) return
  event.preventDefault()
  buttons[next]?.focus()
}
