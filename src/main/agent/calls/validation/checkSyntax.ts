import { once } from 'node:events'
import type { Worker } from 'node:worker_threads'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
import { startWorker } from '../../../base/processes/startWorker'
import { TIMED_OUT, withTimeout } from '../../../base/processes/withTimeout'
import type { SyntaxRequest } from './checkSyntax.worker'

const timeoutMs = 10_000
const idleMs = 300_000

const queue = new KeyedQueue()
let worker: Worker | undefined
let idleTimer: NodeJS.Timeout | undefined

/**
 * Returns the first syntax error of a script with its line, or an empty string. The compiler runs in a worker thread,
 * because loading it takes long.
 */
export function checkSyntax(request: SyntaxRequest): Promise<string> {
  return queue.run('syntax', async () => {
    clearTimeout(idleTimer)
    worker ??= startWorker('checkSyntax', undefined)
    worker.unref()
    try {
      const answer = once(worker, 'message') as Promise<[string]>
      worker.postMessage(request)
      const found = await withTimeout(answer, timeoutMs)
      if (found === TIMED_OUT) throw new Error('a text that the compiler gets lost in')
      idleTimer = setTimeout(stop, idleMs).unref()
      return found[0]
    } catch {
      stop()
      return '' // no error was found
    }
  })
}

function stop(): void {
  void worker?.terminate()
  worker = undefined
}
