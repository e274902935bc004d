import { envelopeKeys } from './callShapes'
import { JsonEndFinder } from './JsonEndFinder'
import { openTag } from './markupTags'

const keys = envelopeKeys.join('|')
const fenceHead = new RegExp(String.raw`^\`\`\`(?:json)?\s*(?=\{\s*["']?(?:${keys})["']?\s*:)`, 'i')
const maybeFence = /^`{1,3}(?:j|js|jso|json)?\s*(?:\{\s*["']?\w{0,14}["']?\s*)?$/i
const jsonHead = new RegExp(
  String.raw`^(?=(?:\[\s*)?\{\s*["']?(?:${keys}|tool|toolName|name|function)["']?\s*:)`,
)
const maybeJson = /^(?:\[\s*)?(?:\{\s*["']?\w{0,14}["']?\s*)?$/
const markupHead = new RegExp(
  `^(?:${openTag}(?:tool_calls?|function_calls?|calls|invoke|function\\s*=)|<[|｜](?:tool[_▁]calls?|start|channel)[_▁|])`,
  'i',
)
const maybeMarkup = /^[<|｜][\s|｜\w▁:-]{0,40}$/

/** Text that is held back because it may be a tool call. */
interface HeldText {
  text: string
  /** Undefined for markup, whose end can't be detected before the answer ends. */
  json?: JsonEndFinder
  isFenced: boolean
  /** The text after the JSON value. */
  trailing: string
}

/**
 * Holds back text that may be the tool calls at the end of a streamed answer. If other text follows the calls, they
 * were only quoted, and are shown.
 */
export class CallFilter {
  private held: HeldText | undefined
  private rest = ''
  /** The opening fence of the current code block; empty outside code blocks. */
  private fence = ''
  private shownLength = 0
  /** Whether only whitespace precedes `rest` on its line. */
  private isLineStart = true
  private isAfterTick = false

  /** Whether the text that is currently streamed seems to be a tool call. */
  get isInCall(): boolean {
    return this.held !== undefined
  }

  /** Adds a piece of the answer and returns the text that can be shown now. */
  add(piece: string): string {
    if (this.held) return this.hold(piece, this.held)
    this.rest += piece
    let shown = ''
    for (let next = this.step(); next; next = this.step()) shown += next
    return shown
  }

  /**
   * Returns the text that is still held back and belongs to the answer. `length` is the length of the answer without
   * its calls.
   */
  end(length: number): string {
    return (this.held?.text ?? this.rest).slice(0, Math.max(0, length - this.shownLength))
  }

  private step(): string {
    if (this.fence) return this.readCode()
    const at = this.rest.search(/[`{[<|｜]/)
    if (at !== 0) return this.take(at < 0 ? this.rest.length : at)
    if (/^[<|｜]/.test(this.rest))
      return this.isAfterTick ? this.take(1) : this.readHead(markupHead, maybeMarkup)
    if (!this.isLineStart) return this.take(1)
    return this.rest[0] === '`' ? this.readFence() : this.readHead(jsonHead, maybeJson, new JsonEndFinder())
  }

  private readHead(head: RegExp, maybe: RegExp, json?: JsonEndFinder): string {
    const found = head.exec(this.rest)?.[0]
    if (found === undefined) return maybe.test(this.rest) ? '' : this.take(1)
    const text = this.rest.slice(found.length)
    this.rest = ''
    return this.hold(text, (this.held = { text: found, json, isFenced: found !== '', trailing: '' }))
  }

  private readFence(): string {
    const [open] = /^`*/.exec(this.rest)!
    if (open.length < 3 || fenceHead.test(this.rest) || maybeFence.test(this.rest))
      return this.readHead(fenceHead, maybeFence, new JsonEndFinder())
    this.fence = open
    return this.take(open.length)
  }

  private readCode(): string {
    const end = new RegExp(String.raw`\n[^\S\n]*${this.fence}`).exec(this.rest)
    if (end) this.fence = ''
    return this.take(end ? end.index + end[0].length : this.rest.search(/\n[^\S\n]*`*$|$/))
  }

  private hold(piece: string, held: HeldText): string {
    held.text += piece
    if (!held.json) return ''
    held.trailing += held.json.read(piece)
    const [closing] = (held.isFenced ? /^\s*(?:```\s*)?/ : /^\s*/).exec(held.trailing)!
    const next = held.trailing.slice(closing.length)
    const mayContinue = held.isFenced ? /^[`{[]|^$/ : /^[{[]|^$/
    if (mayContinue.test(next)) return ''
    this.held = undefined
    this.rest = held.text
    const shown = this.take(held.text.length - next.length)
    return shown + this.add('')
  }

  private take(length: number): string {
    const text = this.rest.slice(0, length)
    this.rest = this.rest.slice(length)
    this.shownLength += length
    const line = text.slice(text.lastIndexOf('\n') + 1)
    this.isLineStart = line.trim() === '' && (line !== text || this.isLineStart)
    this.isAfterTick = text.endsWith('`')
    return text
  }
}
