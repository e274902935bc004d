import { startWorker } from './startWorker'

/** A message with which a worker reports its progress. Any other message is its result. */
export interface WorkerProgress {
  progress: string
}

interface WorkerOptions {
  onProgress?: (text: string) => void
  /** Ends the worker. The call then fails with the signal's reason. */
  signal?: AbortSignal
}

/** Runs `<name>.worker.ts` for one job and returns its result. */
export function runWorker<Result extends object>(
  name: string,
  workerData: unknown,
  { onProgress, signal }: WorkerOptions = {},
): Promise<Result> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const worker = startWorker(name, workerData)
    const stop = () => {
      void worker.terminate()
      reject(signal!.reason as Error)
    }
    signal?.addEventListener('abort', stop, { once: true })
    worker.on('message', (message: WorkerProgress | Result) => {
      if ('progress' in message) onProgress?.(message.progress)
      else resolve(message)
    })
    worker.on('error', reject)
    worker.on('exit', (code) => {
      signal?.removeEventListener('abort', stop)
      reject(new Error(`文档处理意外中断（${code}），请重试`)) // no effect if the promise is already settled
    })
  })
}
