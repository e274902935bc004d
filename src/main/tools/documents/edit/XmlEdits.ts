import type { Span } from '../../../base/documents/readXml'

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
    const isKnown = this.edits.some((edit) => edit.start === start && edit.end === end && end > start)
    if (!isKnown) this.edits.push({ start, end, xml })
  }

  /** Inserts XML at a position. Several insertions at one position keep the order of the calls. */
  insert(place: number, xml: string): void {
    this.edits.push({ start: place, end: place, xml })
  }

  apply(): string {
    let result = ''
    let done = 0
    for (const { start, end, xml } of this.edits.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
      if (start < done) continue // lies within an element that was already replaced
      result += this.source.slice(done, start) + xml
      done = end
    }
    return result + this.source.slice(done)
  }
}

/** Escapes a text for XML, and removes the characters that XML forbids. */
export const escapeXml = (text: string): string =>
  text
    // oxlint-disable-next-line no-control-regex -- XML forbids them
    .replace(/[\u0000-\u0008\u000B\u000C\u000E-\u001F\uFFFE\uFFFF]/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
