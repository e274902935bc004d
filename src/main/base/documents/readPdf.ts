import { getDocumentProxy } from 'unpdf'
import { picturePage } from './readPages'

/** How Chinese fonts number their characters, which many files take for known. */
class CharacterMaps {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const maps: Record<string, string> = (await import('./characterMaps.json')).default
    const map = maps[filename]
    if (!map) throw new Error(`unknown: ${filename}`)
    return new Uint8Array(Buffer.from(map, 'base64'))
  }
}

export const openPdf = (bytes: Uint8Array): ReturnType<typeof getDocumentProxy> =>
  getDocumentProxy(bytes, { BinaryDataFactory: CharacterMaps, useWorkerFetch: false, verbosity: 0 })

/** The text of each page. */
export async function readPdf(bytes: Uint8Array): Promise<string> {
  const file = await openPdf(bytes)
  const pages: string[] = []
  for (let number = 1; number <= file.numPages; number++) {
    const page = await file.getPage(number)
    const { items } = await page.getTextContent()
    const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
    pages.push(text.trim())
    page.cleanup()
  }
  return pages.map((text, index) => `## 第 ${index + 1} 页\n\n${text || picturePage}`).join('\n\n')
}
