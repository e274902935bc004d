import { parentPort, workerData } from 'node:worker_threads'
import type { OfficeJob, OfficeNews } from './packOfficeFile'

const tell = (news: OfficeNews) => parentPort!.postMessage(news)
const job = workerData as OfficeJob
tell({ bytes: await write((progress) => tell({ progress })) })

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
