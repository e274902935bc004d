import { safeAddress } from './isSafeAddress'
import { MAX_DEPTH, type MarkdownToken } from './lexMarkdown'

/** An HTML element in a text, with the content between its tags. */
export interface HtmlElement<Part> {
  type: 'element'
  tag: string
  attributes: Record<string, string>
  children: (Part | HtmlElement<Part>)[]
}

const elements = new Set(
  'span div p br hr strong em b i u s sub sup a img code pre h1 h2 h3 h4 h5 h6 ul ol li table thead tbody tr th td blockquote input label details summary kbd mark'.split(
    ' ',
  ),
)
const voidElements = new Set(['br', 'hr', 'img', 'input'])
/** Tags around an image that only offer variants of it, such as one for dark pages. They are left out. */
const imageVariants = new Set(['picture', 'source'])

const tag =
  /<!--[^]*?(?:-->|$)|<(\/?)([a-z][a-z\d]*)((?:\s+[\w:-]+(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)*)\s*\/?>/gi

/** Moves the content between an element's tags into that element. Tags of unsupported elements stay text. */
function nestHtml<Part>(
  parts: Part[],
  htmlOf: (part: Part) => string | undefined,
  asText: (text: string) => Part,
): (Part | HtmlElement<Part>)[] {
  if (!parts.some((part) => htmlOf(part) !== undefined)) return parts
  const top: HtmlElement<Part> = { type: 'element', tag: '', attributes: {}, children: [] }
  const open = [top]
  const add = (part: Part | HtmlElement<Part>) => open.at(-1)!.children.push(part)
  const addText = (text: string) => (text.trim() || (text && open.length > 1)) && add(asText(text))
  for (const part of parts) {
    const html = htmlOf(part)
    if (html === undefined) {
      add(part)
      continue
    }
    let position = 0
    for (const { index, 0: whole, 1: slash, 2: name, 3: given = '' } of html.matchAll(tag)) {
      const known = name?.toLowerCase()
      const isLeftOut = !known || imageVariants.has(known) // a comment has no name
      if (!isLeftOut && !elements.has(known)) continue
      addText(html.slice(position, index))
      position = index + whole.length
      if (isLeftOut) continue
      if (slash) {
        const at = open.findLastIndex((element) => element.tag === known)
        if (at > 0) open.length = at
        continue
      }
      const element = {
        type: 'element' as const,
        tag: known,
        attributes: safeAttributes(known, given),
        children: [],
      }
      add(element)
      if (!voidElements.has(known) && open.length <= MAX_DEPTH) open.push(element)
    }
    addText(html.slice(position))
  }
  return top.children
}

const size = /^\d{1,4}(?:%|px)?$/
const number = /^\d{1,4}$/
const side = /^(?:left|right|center|justify)$/i

/** The allowed attributes and values by element; "*" applies to all. Others are removed. */
const schema: Record<string, Record<string, RegExp>> = {
  '*': { align: side, title: /./ },
  a: { href: safeAddress },
  img: { src: /./, alt: /./, width: size, height: size },
  ol: { start: number },
  td: { colspan: number, rowspan: number },
  th: { colspan: number, rowspan: number },
  details: { open: /^/ },
  input: { type: /^checkbox$/i, checked: /^/ },
  span: { class: /^ref-citation(?:-text)?$/, 'data-ref-idx': number },
}

function safeAttributes(element: string, text: string): Record<string, string> {
  const allowed = { ...schema['*'], ...schema[element] }
  const found = text.matchAll(/([\w:-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+)))?/g)
  return Object.fromEntries(
    [...found]
      .map(
        ([, name = '', ...values]) =>
          [name.toLowerCase(), values.find((value) => value !== undefined) ?? ''] as const,
      )
      .filter(([name, value]) => allowed[name]?.test(value)),
  )
}

const htmlOf = (token?: MarkdownToken) => (token?.type === 'html' ? token.raw : undefined)
const asText = (text: string): MarkdownToken => ({ type: 'text', raw: text, text })

export const nestTokens = (tokens: MarkdownToken[]) => nestHtml(tokens, htmlOf, asText)

/** Nests the blocks of a text, each of which may have several parts. */
export const nestBlocks = (blocks: MarkdownToken[][]) =>
  nestHtml(
    blocks,
    ([first]) => htmlOf(first),
    (text) => [asText(text)],
  )
