import { readFile, stat } from 'node:fs/promises'
import JSZip from 'jszip'
import { unpacksTooLarge } from '../../../base/documents/unpacksTooLarge'

const maxBytes = 8 * 1024 * 1024
/** The main process reads the file, so it has to be quick. */
const maxUnpackedBytes = 100_000_000

/**
 * Describes the size of an office file, such as its number of pages. Returns undefined for other files and very large
 * ones.
 */
export async function summarizeDocument(path: string, type: string): Promise<string | undefined> {
  const count = summaries[type]
  try {
    if (!count || (await stat(path)).size > maxBytes) return undefined
    const bytes = await readFile(path)
    if (await unpacksTooLarge(bytes, maxUnpackedBytes)) return undefined
    return await count(await JSZip.loadAsync(bytes))
  } catch {
    return undefined // not an office file, despite its extension
  }
}

const summaries: Record<string, (archive: JSZip) => Promise<string | undefined>> = {
  async pptx(archive) {
    const slides = archive.file(/^ppt\/slides\/slide\d+\.xml$/).length
    return slides > 0 ? `${slides} 页` : undefined
  },

  async xlsx(archive) {
    const sheets = await Promise.all(
      archive.file(/^xl\/worksheets\/sheet\d+\.xml$/).map((sheet) => sheet.async('text')),
    )
    const rows = sheets.reduce((sum, sheet) => sum + (sheet.match(/<row[\s>]/g)?.length ?? 0), 0)
    return sheets.length > 0 ? `${sheets.length} 个工作表 · ${rows} 行` : undefined
  },

  async docx(archive) {
    const text = await archive.file('word/document.xml')?.async('text')
    if (text === undefined) return undefined
    const paragraphs = text.match(/<w:p[\s>]/g)?.length ?? 0
    const letters = [...text.matchAll(/<w:t(?:\s[^>]*)?>([^<]*)/g)].reduce(
      (sum, [, run = '']) => sum + run.replace(/&\w+;/g, ' ').length,
      0,
    )
    return `${paragraphs} 段 · ${letters} 字`
  },
}
