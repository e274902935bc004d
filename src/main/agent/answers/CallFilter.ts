import { envelopeKeys } from './callShapes'
import { JsonEnd } from './JsonEnd'
import { openTag } from './markupTags'

const keys = envelopeKeys.join('|')
const fenceHead = new RegExp(String.raw`^\`\`\`(?:json)?\s*(?=\{\s*["']?(?:${keys})["']?\s*:)`, 'i')
const maybeFence = /^`{1,3}(?:j|js|jso|json)?\s*(?:\{\s*["']?\w{0,14}["']?\s*)?$/i
const jsonHead = new RegExp(
  String.raw`^(?=(?:\[\s*)?\{\s*["']?(?:${keys}|tool|toolName|name|function)["']?\s*:)`,
)
const maybeJson = /^(?:\[\s*)?(?:\{\s*["']?\w{0,14}["']?\s*)?$/
const markupHead = new RegExp(`^${openTag}(?:tool_calls?|function_calls?|calls|invoke|function\\s*=)`, 'i')
const maybeMarkup = /^[<|｜][\s|｜\w:-]{0,40}$/

/** What waits because it may be a call. */
interface Held {
  text: string
  /** Absent where only the end of the answer can tell. */
  json?: JsonEnd
  isFenced: boolean
  /** The text that follows the JSON. */
  behind: string
}

/**
 * Holds back what may be the tool calls at the end of an answer, while the answer comes in pieces. Once anything else
 * follows them, they were quoted and are shown.
 */
export class CallFilter {
  private held: Held | undefined
  private rest = ''
  /** The fence of the block of code that is open. */
  private fence = ''
  private shownLength = 0
  /** Nothing but blanks stands before `rest` on its line. */
  private isLineStart = true
  private isAfterTick = false

  /** Whether what comes now is a call, as far as one can tell. */
  get isInCall(): boolean {
    return this.held !== undefined
  }

  /** Returns what of the answer may be shown now. */
  add(piece: string): string {
    if (this.held) return this.hold(piece, this.held)
    this.rest += piece
    let shown = ''
    for (let next = this.step(); next; next = this.step()) shown += next
    return shown
  }

  /** Returns what still waits, once it is known how long the answer is without its calls. */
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
    return this.rest[0] === '`' ? this.readFence() : this.readHead(jsonHead, maybeJson, new JsonEnd())
  }

  private readHead(head: RegExp, maybe: RegExp, json?: JsonEnd): string {
    const found = head.exec(this.rest)?.[0]
    if (found === undefined) return maybe.test(this.rest) ? '' : this.take(1)
    const text = this.rest.slice(found.length)
    this.rest = ''
    return this.hold(text, (this.held = { text: found, json, isFenced: found !== '', behind: '' }))
  }

  private readFence(): string {
    const [open] = /^`*/.exec(this.rest)!
    if (open.length < 3 || fenceHead.test(this.rest) || maybeFence.test(this.rest))
      return this.readHead(fenceHead, maybeFence, new JsonEnd())
    this.fence = open
    return this.take(open.length)
  }

  private readCode(): string {
    const end = new RegExp(String.raw`\n[^\S\n]*${this.fence}`).exec(this.rest)
    if (end) this.fence = ''
    return this.take(end ? end.index + end[0].length : this.rest.search(/\n[^\S\n]*`*$|$/))
  }

  private hold(piece: string, held: Held): string {
    held.text += piece
    if (!held.json) return ''
    held.behind += held.json.read(piece)
    const [closing] = (held.isFenced ? /^\s*(?:```\s*)?/ : /^\s*/).exec(held.behind)!
    const next = held.behind.slice(closing.length)
    const mayGoOn = held.isFenced ? /^[`{[]|^$/ : /^[{[]|^$/
    if (mayGoOn.test(next)) return ''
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
