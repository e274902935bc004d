/*
 * Turns a PDF into one Markdown text with a numbered heading for each page. Pages are read one
 * after another, and their places in `pages` become the page numbers. A page without text gets
 * `picturePage` instead, which is what `picturePagesIn` looks for to find the pages to draw.
 */
import { getDocumentProxy } from 'unpdf'
import { withOrdinaryCharacters } from './ordinaryCharacters'
import { picturePage } from './readPages'

/** Provides the standard character maps of Chinese fonts, which many PDF files refer to without containing them. */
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

/** Returns the text of each page as Markdown. */
export async function readPdf(bytes: Uint8Array): Promise<string> {
  const file = await openPdf(bytes)
  const pages: string[] = []
  for (let number = 1; number <= file.numPages; number++) {
    const page = await file.getPage(number)
    const { items } = await page.getTextContent()
    const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
    pages.push(withOrdinaryCharacters(text.trim()))
    page.cleanup()
  }
  // The heading, the empty line and the placeholder must keep this form, because `picturePagesIn`
  // matches them literally.
  return pages.map((text, index) => `## 第 ${index + 1} 页\n\n${text || picturePage}`).join('\n\n')
}
