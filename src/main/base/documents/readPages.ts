import { runWorker } from '../processes/runWorker'
import type { DrawnPage } from './drawPages'
import { type DocumentToRead, longestReading } from './readDocument'

export interface PagesToDraw extends DocumentToRead {
  /** Page numbers, counted from 1. */
  pages: number[]
}

/** Replaces the text of a PDF page that has none, which is usually a scanned one. */
export const picturePage = '[这一页没有文字，多半是扫描的图片]'

/** The maximum number of pictures that a model accepts at once. */
const mostPages = 8

/** Returns the numbers of the pages without text, up to the number that a model can be shown at once. */
export function picturePagesIn(text: string): { pages: number[]; hasMore: boolean } {
  const found = [...text.matchAll(/^## 第 (\d+) 页\n\n(.*)$/gm)].filter(([, , line]) => line === picturePage)
  const pages = found.map(([, number]) => Number(number))
  return { pages: pages.slice(0, mostPages), hasMore: pages.length > mostPages }
}

/** Draws pages of a PDF in a worker. Returns an empty list if the file can't be drawn. */
export async function readPages(document: PagesToDraw): Promise<DrawnPage[]> {
  if (document.pages.length === 0) return []
  const signal = AbortSignal.timeout(longestReading)
  return runWorker<DrawnPage[]>('documentPages', document, { signal }).catch(() => [])
}
