import { parentPort, workerData } from 'node:worker_threads'
import type { OfficeJob, OfficeWorkerMessage } from './packOfficeFile'

const post = (news: OfficeWorkerMessage) => parentPort!.postMessage(news)
const job = workerData as OfficeJob
post({ bytes: await write((progress) => post({ progress })) })

async function write(onProgress: (text: string) => void): Promise<Uint8Array> {
  switch (job.kind) {
    case 'word':
      return (await import('./word/file/packWordFile')).packWordFile(job.document, onProgress)
    case 'slides':
      return (await import('./slides/packSlides')).packSlides(job.document, onProgress)
    case 'workbook':
      return (await import('./sheets/packWorkbook')).packWorkbook(job.document, onProgress)
  }
}
