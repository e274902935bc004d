/** What an XML text consists of: a tag that opens or closes an element, or the text in between. */
type XmlPiece =
  | { kind: 'open' | 'close'; name: string; attribute: (name: string) => string | undefined }
  | { kind: 'text'; text: string }

const piece = /<(\/?)([\w:.-]+)((?:"[^"]*"|'[^']*'|[^'">])*)>|<[^>]*>|([^<]+)/g

/** An empty element opens and closes. */
export function* readXml(xml: string): Generator<XmlPiece> {
  for (const [, closes, name, attributes = '', text] of xml.matchAll(piece)) {
    if (text !== undefined) yield { kind: 'text', text: unescape(text) }
    if (name === undefined) continue
    const attribute = (wanted: string) => {
      const value = new RegExp(`(?:^|\\s)${wanted}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes)
      return value ? unescape(value[1] ?? value[2] ?? '') : undefined
    }
    if (!closes) yield { kind: 'open', name, attribute }
    if (closes || attributes.endsWith('/')) yield { kind: 'close', name, attribute }
  }
}

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }

function unescape(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex, decimal, name: string) => {
    if (name) return entities[name] ?? whole
    const code = hex ? parseInt(hex as string, 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
