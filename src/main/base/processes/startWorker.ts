import { Worker } from 'node:worker_threads'

/**
 * Starts `<name>.worker.ts`, wherever it lies in the source: each is built into a file of its own
 * beside the main bundle. From the source (tests) the same built file is used.
 */
export function startWorker(name: string, workerData: unknown): Worker {
  const folder = import.meta.url.endsWith('.ts') ? '../../../../out/main/' : './'
  return new Worker(new URL(`${folder}${name}.worker.js`, import.meta.url), { workerData })
}
