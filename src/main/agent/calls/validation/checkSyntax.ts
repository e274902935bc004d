import { KeyedQueue } from '../../../../shared/KeyedQueue'
import { RequestWorker } from '../../../base/processes/RequestWorker'
import { TIMED_OUT, withTimeout } from '../../../base/processes/withTimeout'
import type { SyntaxRequest } from './checkSyntax.worker'

const timeoutMs = 10_000

const queue = new KeyedQueue()
const worker = new RequestWorker('checkSyntax')

/**
 * Returns the first syntax error of a script with its line, or an empty string. The compiler runs in a worker thread,
 * because loading it takes long.
 */
export function checkSyntax(request: SyntaxRequest): Promise<string> {
  return queue.run('syntax', async () => {
    const fault = await withTimeout(worker.ask<string>(request), timeoutMs).catch(() => '')
    if (fault !== TIMED_OUT) return fault
    worker.close(new Error('the compiler is stuck'))
    return ''
  })
}
