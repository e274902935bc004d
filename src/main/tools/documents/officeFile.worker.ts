/*
 * Runs one office job on a worker thread: it takes the job from `workerData`, posts progress while
 * packing, and posts the bytes last.
 */
import { parentPort, workerData } from 'node:worker_threads'
import type { OfficeJob } from './packOfficeFile'
import type { WorkerProgress } from '../../base/processes/runWorker'

const job = workerData as OfficeJob
const onProgress = (progress: string) => parentPort!.postMessage({ progress } satisfies WorkerProgress)
parentPort!.postMessage({ bytes: await write() })

/**
 * Importing inside the case loads only the packer that this job needs.
 */
async function write(): Promise<Uint8Array> {
  switch (job.kind) {
    case 'word':
      return (await import('./word/file/packWordFile')).packWordFile(job.document, onProgress)
    case 'slides':
      return (await import('./slides/packSlides')).packSlides(job.document, onProgress)
    case 'workbook':
      return (await import('./sheets/packWorkbook')).packWorkbook(job.document, onProgress)
  }
}
