import { useSyncExternalStore } from 'react'
import { messageOf } from '../../shared/result'

const RETRY_MS = 3000
const TEST = 'test'

/** The latest write per name that is still to be done, and the names that are being written. */
const wanted = new Map<string, () => Promise<unknown>>()
const underWay = new Set<string>()
/** Error messages of failed writes, by name. */
const problems = new Map<string, string>()
const listeners = new Set<() => void>()

/**
 * Runs `write` to store the latest state of something. Only one write per name runs at a time, and a failed
 * one is repeated until it succeeds.
 */
export function storeWithRetry(name: string, write: () => Promise<unknown>): void {
  wanted.set(name, write)
  if (!underWay.has(name)) void runWrites(name)
}

/** Tests once whether anything can be stored, so that the user learns about a problem before there is unsaved data. */
export const testStoring = () => storeWithRetry(TEST, () => hostApi.database.testWriting())

export const isStored = (name: string): boolean => !underWay.has(name)

async function runWrites(name: string): Promise<void> {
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
  if ([...problems.keys()].some((name) => name !== TEST)) window.addEventListener('beforeunload', warn)
  else window.removeEventListener('beforeunload', warn)
  for (const listener of listeners) listener()
}

/** Makes the browser ask before the window is closed, because unsaved data would be lost. */
const warn = (event: Event) => event.preventDefault()

/** Returns why data can't be stored; undefined if there is no problem. */
export const useStorageProblem = (): string | undefined =>
  useSyncExternalStore(subscribe, () => problems.values().next().value)

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
