import type { Tokens } from 'marked'
import remend from 'remend'
import { lexMarkdown, type MarkdownToken } from './lexMarkdown'

/** A block's token, or the tokens of the parts in which a long table, list or code block was parsed. */
export type Block = ReadToken[]

export type ReadToken = MarkdownToken & {
  /** Whether the end of the code has not arrived yet. */
  isOpen?: boolean
  /** The number of the pass that parsed its links. Their targets may be defined at the end of the text. */
  reading?: number
}

/**
 * The number of blocks that the next piece of text may still change, for example by underlining a heading.
 */
const OPEN_BLOCKS = 2
/** All but the end of a longer open block is settled too. */
const MAX_OPEN_LENGTH = 1000

/** A growing text that is parsed incrementally: only what may still change is parsed again. */
export class GrowingText {
  private settled = ''
  private blocks: Block[] = []
  /**
   * Text that must precede the rest so that it is parsed correctly, such as a table's header or a code fence.
   */
  private lead = ''
  /** Whether the last block continues in the rest. */
  private continues = false
  private reading = 0
  private hasDefinitions = false

  blocksOf(text: string, isGrowing: boolean): Block[] {
    const isOutdated = !isGrowing && this.hasDefinitions && this.settled
    if (isOutdated || !text.startsWith(this.settled))
      Object.assign(this, new GrowingText(), { reading: this.reading + 1 })
    const open = this.read(this.lead + text.slice(this.settled.length))
    this.settle(open.splice(0, startOfOpen(open)), text)
    const last = open.findLast(isShown)
    const part = isGrowing && last && last.raw.length > MAX_OPEN_LENGTH ? splitOffEnd(last) : undefined
    if (part) {
      this.settle([...open.slice(0, open.indexOf(last!)), part.token], text)
      this.lead = part.lead
      this.continues = true
      return this.blocksOf(text, isGrowing)
    }
    if (last && isGrowing) open.splice(open.indexOf(last), 1, ...this.readOpen(last))
    if (!isGrowing) this.hasDefinitions = false
    const [first, ...others] = open.filter(isShown)
    return first ? [...this.with(first), ...others.map((token) => [token])] : this.blocks
  }

  private read(text: string): ReadToken[] {
    const tokens: ReadToken[] = lexMarkdown(text)
    this.hasDefinitions ||= tokens.some(({ type }) => type === 'def')
    for (const token of tokens) if (token.raw.includes('[')) token.reading = this.reading
    return tokens
  }

  /** Parses the end of a growing text as if its open parts were complete. */
  private readOpen(token: ReadToken): ReadToken[] {
    const tokens =
      token.type === 'code' ? [{ ...token }] : this.read(closed(token.raw, token.type === 'paragraph'))
    markOpenCode(tokens)
    return tokens
  }

  private settle(tokens: ReadToken[], text: string): void {
    if (tokens.length === 0) return
    const [first, ...others] = tokens.filter(isShown)
    if (first) this.blocks = [...this.with(first), ...others.map((token) => [token])]
    const length = tokens.reduce((sum, { raw }) => sum + raw.length, 0)
    this.settled = text.slice(0, this.settled.length + length - this.lead.length)
    this.lead = ''
    this.continues = false
  }

  private with(token: ReadToken): Block[] {
    if (!this.continues) return [...this.blocks, [token]]
    return this.blocks.with(-1, [...(this.blocks.at(-1) ?? []), token])
  }
}

function startOfOpen(tokens: ReadToken[]): number {
  let at = tokens.length
  for (let shown = 0; at > 0 && (shown < OPEN_BLOCKS || !isShown(tokens[at - 1]!)); at--)
    if (isShown(tokens[at - 1]!)) shown++
  return at
}

const isShown = ({ type }: ReadToken) => type !== 'space' && type !== 'def'

/** Marks code at the end of the text that isn't complete yet, and the lists and quotes that contain it. */
function markOpenCode(tokens: ReadToken[]): boolean {
  const last = tokens.findLast(isShown)
  if (last?.type === 'list' || last?.type === 'blockquote') {
    const children = last.type === 'list' ? last.items.at(-1)?.tokens : last.tokens
    return (last.isOpen = markOpenCode((children ?? []) as ReadToken[]))
  }
  if (last?.type !== 'code' || last.codeBlockStyle === 'indented') return false
  if (/\n[ \t>]*(?:`{3,}|~{3,})\s*$/.test(last.raw)) return false
  last.text = last.text.replace(/\n?[ \t>]*(?:`{1,2}|~{1,2})$/, '')
  return (last.isOpen = true)
}

/** Returns the part of a long block that won't change any more, and the text that must precede the rest. */
function splitOffEnd(token: ReadToken): { token: ReadToken; lead: string } | undefined {
  const { raw } = token
  if (token.type === 'list' && token.items.length > 2) {
    const items = token.items.slice(0, -2)
    return { token: { ...token, items, raw: items.map((item) => item.raw).join('') }, lead: '' }
  }
  if (token.type === 'table' && token.rows.length > 2) {
    const lines = raw.split(/(?<=\n)/)
    const rows = token.rows.slice(0, -2)
    const settled = lines.slice(0, rows.length + 2).join('')
    return { token: { ...token, rows, raw: settled }, lead: lines.slice(0, 2).join('') }
  }
  const fence = token.type === 'code' && /^(?:```|~~~).*\n/.exec(raw)?.[0]
  const end = raw.lastIndexOf('\n', -1 + raw.length - 200) + 1
  if (!fence || end <= fence.length) return undefined
  const text = raw.slice(fence.length, end - 1)
  return { token: { ...(token as Tokens.Code), text, raw: raw.slice(0, end) }, lead: fence }
}

function closed(raw: string, isParagraph: boolean): string {
  const head = /^\|.*/.exec(raw)?.[0]
  const isTableHead = isParagraph && head && /^[\s|:-]*$/.test(raw.slice(head.length))
  if (isTableHead) {
    const line = head.replace(/\|?\s*$/, '|')
    return `${line}\n${line.replace(/[^|]+/g, '-')}`
  }
  return remend(raw, { linkMode: 'text-only', katex: false })
}
