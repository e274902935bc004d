import { callsOf, isEnvelope } from './callShapes'
import { smartJsonParse } from './json'
import { JsonWatch } from './JsonWatch'
import { closeTag, openTag, parameterEnd } from './markupTags'
import { repairMangledToolCallEnvelope } from './toolCalls'

const words = String.raw`(tool_calls?|function_calls?|calls|invoke|parameter|function(?=\s*[=>]|\s+name))\b`
const anyTag = String.raw`^(?:${openTag}|(${closeTag}))${words}[^<>]{0,2000}`
const tag = new RegExp(`${anyTag}>`, 'i')
/** The beginning of such a tag, or of what may yet become one. */
const unfinishedTag = new RegExp(`${anyTag}$`, 'i')
const maybeTag =
  /^(?:<\s?\/?\s?[|｜]{0,2}|[|｜]{1,2})[^\S\n]*(?:[DSML]{0,4}[^\S\n]*[|｜]{0,2}\s?)[\w:-]{0,30}$/i
const valueEnd = new RegExp(parameterEnd, 'i')
const fence = /^```[\w+-]*(?![\w+-])\s*(?=\S)/
const maybeFence = /^`{1,2}$|^```[\w+-]*\s{0,200}$/
const named = /^\[?[^\S\n]*调用\s+[\w:.-]+\s*\]?\s*[:：]\s*(?=\{)/
const maybeNamed = /^\[?[^\S\n]*(?:调(?:用(?:\s+[\w:.-]*\s*\]?\s*[:：]?\s*)?)?)?$/
const json = /^(?:\[\s*)?\{\s*(?:["']|[A-Za-z_$][\w$-]*\s*:)/
const maybeJson = /^(?:\[\s*)?(?:\{\s*(?:[A-Za-z_$][\w$-]*\s*)?)?$/
const start = /[`{[<|｜]|调(?=用|$)/
const longestTag = 300

/** A part of the answer that is read by rules of its own. */
type Mode =
  | { kind: 'text' }
  /** A block of code, which is shown as it is. */
  | { kind: 'code' }
  /** A block that holds calls: what else it holds is shown, its end is not. */
  | { kind: 'calls' }
  | { kind: 'parameter' }
  | { kind: 'json'; watch: JsonWatch; before: string; isCall: boolean; isFenced: boolean }

/**
 * Keeps the calls that a model writes into its answer from the user, while the answer comes in pieces: what may
 * become a call waits until that is known.
 */
export class CallFilter {
  private mode: Mode = { kind: 'text' }
  private rest = ''
  private space = ''
  private last = '\n'
  private hasShown = false
  /** Nothing was shown since the last call. */
  private hasDropped = false
  /** The last thing was the head of a call: JSON behind it holds its arguments. */
  private isAfterHead = false

  /** JSON that is no envelope of calls is one only when it names a tool. */
  constructor(private readonly isTool: (name: string) => boolean) {}

  /** Whether what comes now is a call, as far as one can tell. */
  get isInCall(): boolean {
    const { mode } = this
    return mode.kind === 'parameter' || (mode.kind === 'json' && (mode.isCall || mode.watch.isScrap))
  }

  /** What of the answer may be shown now. */
  add(piece: string): string {
    this.rest += piece
    let shown = ''
    while (this.rest) {
      const before = this.rest
      const mode = this.mode
      const text = this.step()
      if (text) shown += this.withSpace(text)
      if (this.rest === before && this.mode === mode) break
    }
    return shown
  }

  /** What still waits at the end of the answer, unless it is the beginning of a call. */
  end(): string {
    const { mode, rest } = this
    const isJson = mode.kind === 'json'
    const isShown = isJson ? !mode.isCall && !mode.watch.isScrap : mode.kind === 'code' || isHarmlessEnd(rest)
    const last = isShown ? this.withSpace(isJson ? mode.before + mode.watch.text : rest) : ''
    return this.hasShown && !this.hasDropped && isShown ? last + this.space : last
  }

  /** Reads on as far as it can, and answers what may be shown. */
  private step(): string {
    const { mode } = this
    if (mode.kind === 'text') return this.readText()
    if (mode.kind === 'code') return this.readCode()
    if (mode.kind === 'calls') return this.readCallBlock()
    if (mode.kind === 'parameter') return this.readParameter()
    return this.readJson(mode)
  }

  private readText(): string {
    const at = this.rest.search(start)
    if (at !== 0) return this.take(at < 0 ? this.rest.length : at)
    const { rest } = this
    const isLineStart = this.last === '\n' || this.space.includes('\n')
    const head = isLineStart && named.exec(rest)
    if (head) return this.drop(head[0].length, true)
    if (isLineStart && maybeNamed.test(rest)) return ''
    if (rest.startsWith('`')) return this.readFence()
    if (/^[<|｜]/.test(rest)) return this.readTag()
    if (json.test(rest)) return this.beginJson('', false)
    return maybeJson.test(rest) ? '' : this.take(1)
  }

  private readFence(): string {
    const open = fence.exec(this.rest)?.[0]
    if (!open) return maybeFence.test(this.rest) ? '' : this.take(1)
    const content = this.rest.slice(open.length)
    if (json.test(content)) {
      this.rest = content
      return this.beginJson(open, true)
    }
    if (maybeJson.test(content)) return ''
    this.mode = { kind: 'code' }
    return this.take(open.length)
  }

  /** Quoted in a line of prose, a tag is none. */
  private readTag(): string {
    if (this.last === '`' && !this.space) return this.take(1)
    const [whole, slash, word] = tag.exec(this.rest) ?? []
    if (!whole || !word) return unfinishedTag.test(this.rest) || maybeTag.test(this.rest) ? '' : this.take(1)
    const opens = !slash && !whole.endsWith('/>')
    if (opens && word.toLowerCase() === 'parameter') this.mode = { kind: 'parameter' }
    return this.drop(whole.length, opens && /^(?:invoke|function)$/i.test(word))
  }

  private readParameter(): string {
    const end = valueEnd.exec(this.rest)
    if (end) this.mode = { kind: 'text' }
    this.rest = end ? this.rest.slice(end.index + end[0].length) : this.rest.slice(-longestTag)
    return ''
  }

  private readCode(): string {
    const end = this.rest.indexOf('```')
    if (end >= 0) this.mode = { kind: 'text' }
    const open = /`{1,2}$/.exec(this.rest)?.[0].length ?? 0
    return this.take(end >= 0 ? end + 3 : this.rest.length - open)
  }

  private readCallBlock(): string {
    this.rest = this.rest.trimStart()
    if (this.rest.startsWith('```')) {
      this.mode = { kind: 'text' }
      return this.drop(3)
    }
    if (json.test(this.rest)) return this.beginJson('', true)
    if (maybeJson.test(this.rest) || /^`{0,2}$/.test(this.rest)) return ''
    return this.take(Math.max(1, this.rest.slice(1).search(/[`{[]/) + 1 || this.rest.length))
  }

  private beginJson(before: string, isFenced: boolean): string {
    this.mode = { kind: 'json', watch: new JsonWatch(), before, isCall: this.isAfterHead, isFenced }
    return ''
  }

  private readJson(mode: Mode & { kind: 'json' }): string {
    const { watch, before, isCall, isFenced } = mode
    this.rest = this.rest.slice(watch.read(this.rest))
    if (isCall && !watch.isOver) watch.forget()
    if (!watch.isOver && (isCall || watch.mayBeCall)) return ''
    const text = before + watch.text
    if (watch.isOver && (isCall || (watch.mayBeCall && this.isCall(watch.text)))) {
      this.mode = { kind: isFenced ? 'calls' : 'text' }
      return this.drop(0)
    }
    if (watch.isOver) this.mode = { kind: isFenced ? 'code' : 'text' }
    else watch.forget()
    mode.before = ''
    return this.shown(text)
  }

  private isCall(text: string): boolean {
    const value = smartJsonParse(repairMangledToolCallEnvelope(text))
    if (!value.success) return false
    return isEnvelope(value.data) || callsOf(value.data).some(({ name }) => this.isTool(name))
  }

  private take(length: number): string {
    const text = this.rest.slice(0, length)
    this.rest = this.rest.slice(length)
    return this.shown(text)
  }

  private shown(text: string): string {
    if (text.trim()) this.isAfterHead = false
    return text
  }

  private drop(length: number, isHead = false): string {
    this.rest = this.rest.slice(length)
    this.isAfterHead = isHead
    this.hasDropped = true
    if (this.space.includes('\n')) this.space = this.space.replace(/\n\s*\n\s*$/, '\n')
    return ''
  }

  /** Blank lines before and after a call would stay behind as a gap: blanks go out with the next word. */
  private withSpace(text: string): string {
    const whole = this.space + text
    const words = whole.trimEnd()
    this.space = whole.slice(words.length)
    if (!words) return ''
    this.hasShown = true
    this.hasDropped = false
    this.last = whole.at(-1) ?? ''
    return words
  }
}

/** What an answer may break off with though it is no call. */
const harmlessEnd = /^(?:`{1,3}[\w+-]*\s*|\[?\s*调?|\|)$/
/** "a < b", or the last cell of a table. */
const comparison = /^(?:<|\|{1,2})(?:[^\S\n]+|(?=\d))([\w-]+)$/
const tagWords = ['tool_calls', 'function_calls', 'calls', 'invoke', 'parameter', 'dsml']

function isHarmlessEnd(text: string): boolean {
  const word = comparison.exec(text)?.[1]?.toLowerCase()
  return harmlessEnd.test(text) || (word !== undefined && !tagWords.some((tag) => tag.startsWith(word)))
}
