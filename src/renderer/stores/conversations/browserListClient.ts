/*
 * Passes calls for the browser's list of conversations to a worker and returns the answers as
 * promises. The first call migrates the old storage and then starts the worker, and later calls
 * share that start. Calls are numbered, so that an answer finds the promise waiting for it. Where
 * workers don't exist, the list runs in the page itself.
 */
import { migrateLegacyStorage } from '../../storage/migrateLegacyStorage'
import { BrowserList } from './BrowserList'

type Method = keyof BrowserList
type Run = (method: Method, args: unknown[]) => unknown

export interface WorkerCall {
  id: number
  method: Method
  args: unknown[]
}
export type WorkerAnswer = { id: number; value: unknown } | { id: number; failure: string }

let starting: Promise<Run> | undefined

/** The methods of the worker's `BrowserList`. */
export const browserList = new Proxy(
  {},
  {
    get:
      (_, method) =>
      async (...args: unknown[]) => {
        // Storing the promise rather than its result keeps calls made during the migration from
        // starting a second worker.
        starting ??= migrateLegacyStorage().then(start)
        return (await starting)(method as Method, args)
      },
  },
) as {
  [Name in Method]: (
    ...args: Parameters<BrowserList[Name]>
  ) => Promise<Awaited<ReturnType<BrowserList[Name]>>>
}

function start(): Run {
  if (typeof Worker === 'undefined') return runHere()
  const worker = new Worker(new URL('./browserListWorker.ts', import.meta.url), { type: 'module' })
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let nextId = 1
  worker.addEventListener('message', ({ data }: MessageEvent<WorkerAnswer>) => {
    const call = waiting.get(data.id)
    waiting.delete(data.id)
    if ('failure' in data) call?.reject(new Error(data.failure))
    else call?.resolve(data.value)
  })
  worker.addEventListener('error', () => {
    // Calls under way would otherwise wait forever for an answer.
    for (const { reject } of waiting.values()) reject(new Error('The worker of the conversations has failed'))
    waiting.clear()
  })
  return (method, args) =>
    new Promise((resolve, reject) => {
      const id = nextId++
      waiting.set(id, { resolve, reject })
      worker.postMessage({ id, method, args } satisfies WorkerCall)
    })
}

function runHere(): Run {
  const list = new BrowserList()
  // `apply` restores `this`, which a method taken from the object by name would lose.
  return (method, args) => (list[method] as (...args: unknown[]) => unknown).apply(list, args)
}
