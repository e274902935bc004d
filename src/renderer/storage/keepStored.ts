import { useSyncExternalStore } from 'react'
import { messageOf } from '../../shared/result'

const RETRY_MS = 3000

/** Writes that are wanted, the latest of each thing, and those under way. */
const wanted = new Map<string, () => Promise<unknown>>()
const underWay = new Set<string>()
/** Why what is not stored yet could not be. */
const problems = new Map<string, string>()
const listeners = new Set<() => void>()

/**
 * Stores the latest state of something at once. It is written by one `write` at a time; what fails stays in the window
 * and is tried again until there is room.
 */
export function keepStored(name: string, write: () => Promise<unknown>): void {
  wanted.set(name, write)
  if (!underWay.has(name)) void writeWanted(name)
}

export const isStored = (name: string): boolean => !underWay.has(name)

async function writeWanted(name: string): Promise<void> {
  underWay.add(name)
  for (let write = wanted.get(name); write; write = wanted.get(name)) {
    wanted.delete(name)
    try {
      await write()
      noteProblem(name)
    } catch (error) {
      if (!wanted.has(name)) wanted.set(name, write)
      noteProblem(name, messageOf(error))
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }
  underWay.delete(name)
}

function noteProblem(name: string, problem?: string): void {
  if (problems.get(name) === problem) return
  if (problem === undefined) problems.delete(name)
  else problems.set(name, problem)
  if (problems.size > 0) window.addEventListener('beforeunload', warn)
  else window.removeEventListener('beforeunload', warn)
  for (const listener of listeners) listener()
}

/** Whoever closes the window now would lose what only it has. */
const warn = (event: Event) => event.preventDefault()

/** Why something of this window is not stored, for as long as that is so. */
export const useStorageProblem = (): string | undefined =>
  useSyncExternalStore(subscribe, () => problems.values().next().value)

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
