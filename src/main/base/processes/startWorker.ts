import { Worker } from 'node:worker_threads'

/**
 * Starts `<name>.worker.ts`, which may be in any folder: the build puts all workers beside the main bundle. Tests,
 * which run from the source, use the same built file.
 */
export function startWorker(name: string, workerData: unknown): Worker {
  const folder = import.meta.url.endsWith('.ts') ? '../../../../out/main/' : './'
  return new Worker(new URL(`${folder}${name}.worker.js`, import.meta.url), { workerData })
}
