/*
 * Runs the browser's list inside a worker and answers each message under its own number, with a
 * value or the text of an error.
 */
import { BrowserList } from './BrowserList'
import type { WorkerAnswer, WorkerCall } from './browserListClient'

const list = new BrowserList()
const sendResult = (message: WorkerAnswer) => (self as unknown as Worker).postMessage(message)

self.addEventListener('message', ({ data: { id, method, args } }: MessageEvent<WorkerCall>) => {
  const run = list[method] as (...args: unknown[]) => unknown
  // Starting from a resolved promise turns even a synchronous throw, such as that of an unknown
  // method, into a `failure` answer.
  const running = Promise.resolve().then(() => run.apply(list, args))
  running.then(
    (value) => sendResult({ id, value }),
    (error: unknown) => sendResult({ id, failure: String(error) }),
  )
})
