import type { Span } from '../../../base/documents/readXml'
import { cleanTexts } from '../text/cleanTexts'

interface XmlEdit extends Span {
  xml: string
}

/** Collects replacements and insertions in an XML text. Everything else in the text stays unchanged. */
export class XmlEdits {
  private readonly edits: XmlEdit[] = []

  constructor(readonly source: string) {}

  get isEmpty(): boolean {
    return this.edits.length === 0
  }

  replace({ start, end }: Span, xml: string): void {
    this.edits.push({ start, end, xml })
  }

  /** Inserts XML at a position. Several insertions at one position keep the order of the calls. */
  insert(place: number, xml: string): void {
    this.edits.push({ start: place, end: place, xml })
  }

  apply(): string {
    let result = ''
    let done = 0
    for (const { start, end, xml } of this.edits.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
      if (start < done) continue // the element, or one around it, was already replaced
      result += this.source.slice(done, start) + xml
      done = end
    }
    return result + this.source.slice(done)
  }
}

/** Escapes a text for XML, and removes the characters that XML forbids. */
export const escapeXml = (text: string): string =>
  cleanTexts(text).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
