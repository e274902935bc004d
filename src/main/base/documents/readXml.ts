/** A range in an XML text. */
export interface Span {
  start: number
  end: number
}

/** A part of an XML text: an opening tag, a closing tag, or the text between tags. */
type XmlPiece = Span &
  (
    | { kind: 'open' | 'close'; name: string; attribute: (name: string) => string | undefined }
    | { kind: 'text'; text: string }
  )

const piece = /<(\/?)([\w:.-]+)((?:"[^"]*"|'[^']*'|[^'">])*)>|<[^>]*>|([^<]+)/g

/** Splits an XML text into its parts. An empty element yields an opening and a closing tag. */
export function* readXml(xml: string): Generator<XmlPiece> {
  for (const match of xml.matchAll(piece)) {
    const [whole, closes, name, attributes = '', text] = match
    const span = { start: match.index, end: match.index + whole.length }
    if (text !== undefined) yield { kind: 'text', text: unescapeXml(text), ...span }
    if (name === undefined) continue
    const attribute = (wanted: string) => {
      const value = new RegExp(`(?:^|\\s)${wanted}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes)
      return value ? unescapeXml(value[1] ?? value[2] ?? '') : undefined
    }
    if (!closes) yield { kind: 'open', name, attribute, ...span }
    if (closes || attributes.endsWith('/')) yield { kind: 'close', name, attribute, ...span }
  }
}

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }

export function unescapeXml(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex, decimal, name: string) => {
    if (name) return entities[name] ?? whole
    const code = hex ? parseInt(hex as string, 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
