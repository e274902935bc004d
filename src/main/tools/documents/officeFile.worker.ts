import { parentPort, workerData } from 'node:worker_threads'
import type { OfficeJob, OfficeNews } from './officeFile'

const tell = (news: OfficeNews) => parentPort!.postMessage(news)
const bytes = await write(workerData as OfficeJob, (progress) => tell({ progress }))
tell({ bytes })

async function write(job: OfficeJob, onProgress: (text: string) => void): Promise<Uint8Array> {
  switch (job.kind) {
    case 'word':
      return (await import('./word/wordFile')).packWordFile(job.document, onProgress)
    case 'slides':
      return (await import('./slides/slideFile')).packSlides(job.document, onProgress)
    case 'workbook':
      return (await import('./sheets/workbookFile')).packWorkbook(job.document, onProgress)
  }
}
