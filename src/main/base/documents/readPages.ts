import { startWorker } from '../processes/startWorker'
import type { DrawnPage } from './drawPages'
import type { DocumentToRead } from './readDocument'

export interface PagesToDraw extends DocumentToRead {
  /** From 1 on. */
  pages: number[]
}

/** Stands in the text of a PDF for a page that has none, which is mostly a scanned one. */
export const picturePage = '[这一页没有文字，多半是扫描的图片]'

/** Models take no more pictures at once. */
const mostPages = 8

/** The pages without text in what was read of a PDF, as far as a model can be shown them at once. */
export function picturePagesIn(text: string): { pages: number[]; hasMore: boolean } {
  const found = [...text.matchAll(/^## 第 (\d+) 页\n\n(.*)$/gm)].filter(([, , line]) => line === picturePage)
  const pages = found.map(([, number]) => Number(number))
  return { pages: pages.slice(0, mostPages), hasMore: pages.length > mostPages }
}

/** Draws pages of a PDF in a thread of its own. Returns none when the file can't be drawn. */
export function readPages(document: PagesToDraw): Promise<DrawnPage[]> {
  if (document.pages.length === 0) return Promise.resolve([])
  return new Promise((resolve) => {
    const worker = startWorker('documentPages', document)
    worker.on('message', resolve)
    worker.on('error', () => resolve([]))
    worker.on('exit', () => resolve([])) // nothing happens when it has answered
  })
}
