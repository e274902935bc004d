/*
 * Models at times invent the transcript around them: a line such as "[tool_result]" or "User:", and
 * then a made-up result as JSON. Such a line goes together with its JSON; one without JSON on it or
 * in the next lines stays. Everything else passes as it comes, without waiting for the line's end.
 */

interface ScaffoldStripState {
  /** The current line, while it waits. */
  lineBuf: string
  /** What is known of the current line: nothing yet, that it passes, or that it waits for its end. */
  line: 'open' | 'passes' | 'waits'
  /** A tag line and those after it that wait to learn whether JSON follows. */
  held: { text: string; isTag: boolean }[]
  inFabJson: boolean
  fabDepth: number
  fabInString: boolean
  fabEscaped: boolean
  /** What was dropped with the JSON, to be given back if it never ends. */
  fabText: string
  /** The JSON has just ended; a line that it leaves empty goes too. */
  afterFabJson: boolean
}

/** JSON belongs to a tag that is at most so many lines before it. */
const LOOK_LINES = 3
/** A line that has not shown a tag within so many characters has none. */
const TAG_REACH = 80

const tag =
  /^\s*(?:\[\s*(?:tool_(?:result|call|use|output)\b[^\]\n]{0,40}|assistant|system|human|user)\s*\]|\[[A-Z][A-Z\d_ -]{2,}\](?!\()|(?:System|Assistant|Human|User):)/
const tagBeginning = /^\s*(?:\[[\w\s-]*\]?)?$/
const roles = ['System:', 'Assistant:', 'Human:', 'User:']
const jsonBeginning = /\{(?=\s*(?:["}]|$))|\[(?=\s*(?:["{]|$)|\])/

export function stripFabricatedScaffold(text: string): string {
  const { content, state } = stripFabricatedScaffoldStream(text, initialScaffoldStripStreamState())
  return content + flushFabricatedScaffoldStream(state).content
}

export function initialScaffoldStripStreamState(): ScaffoldStripState {
  return {
    lineBuf: '',
    line: 'open',
    held: [],
    inFabJson: false,
    fabDepth: 0,
    fabInString: false,
    fabEscaped: false,
    fabText: '',
    afterFabJson: false,
  }
}

export function stripFabricatedScaffoldStream(
  delta: string,
  before: ScaffoldStripState,
): { content: string; state: ScaffoldStripState } {
  const state = { ...before, held: [...before.held] }
  let content = ''
  let position = 0
  while (position < delta.length) {
    if (state.inFabJson) position = dropJson(delta, position, state)
    else if (state.afterFabJson) position = dropEmptyEnd(delta, position, state)
    else {
      const end = delta.indexOf('\n', position) + 1 || delta.length
      content += takePiece(delta.slice(position, end), state)
      position = end
    }
  }
  return { content, state }
}

/** What still waits at the end of the answer. */
export function flushFabricatedScaffoldStream(before: ScaffoldStripState): {
  content: string
  state: ScaffoldStripState
} {
  const state = { ...before, held: [...before.held], lineBuf: '' }
  const content = before.lineBuf === '' ? '' : judgeLine(before.lineBuf, state)
  const waiting = state.held.map((line) => line.text).join('')
  return { content: content + state.fabText + waiting, state: initialScaffoldStripStreamState() }
}

/** Takes a line, or as much of it as is there, and answers what may pass. */
function takePiece(piece: string, state: ScaffoldStripState): string {
  const isWhole = piece.endsWith('\n')
  if (state.line === 'open' && state.held.length > 0) state.line = 'waits'
  if (state.line === 'passes') {
    if (isWhole) state.line = 'open'
    return piece
  }
  const text = state.lineBuf + piece
  state.lineBuf = isWhole ? '' : text
  if (isWhole) {
    state.line = 'open'
    return judgeLine(text, state)
  }
  if (state.line === 'open') state.line = lineSoFar(text)
  if (state.line !== 'passes') return ''
  state.lineBuf = ''
  return text
}

function lineSoFar(text: string): ScaffoldStripState['line'] {
  if (tag.test(text)) return 'waits'
  if (text.length > TAG_REACH) return 'passes'
  const mayBeTag = tagBeginning.test(text) || roles.some((role) => role.startsWith(text.trimStart()))
  return mayBeTag ? 'open' : 'passes'
}

/** Judges a whole line and answers what of it, and of the lines before it, may pass. */
function judgeLine(text: string, state: ScaffoldStripState): string {
  const tagLength = tag.exec(text)?.[0].length
  const jsonAt = findJson(text, tagLength, state.held.length > 0)
  if (jsonAt >= 0) {
    const genuine = state.held.filter((line) => !line.isTag)
    const invented = state.held.filter((line) => line.isTag)
    state.held = []
    state.inFabJson = true
    state.fabText = invented.map((line) => line.text).join('') + text.slice(0, jsonAt)
    const passed = genuine.map((line) => line.text).join('')
    const rest = stripFabricatedScaffoldStream(text.slice(jsonAt), state)
    Object.assign(state, rest.state)
    return passed + rest.content
  }
  state.held.push({ text, isTag: tagLength !== undefined })
  return letGo(state)
}

/** JSON may stand anywhere behind a tag on its line, but only at the start of a later line. */
function findJson(text: string, tagLength: number | undefined, isAfterTag: boolean): number {
  if (tagLength === undefined && !isAfterTag) return -1
  const from = tagLength ?? Math.max(0, text.search(/\S/))
  const found = text.slice(from).search(jsonBeginning)
  if (found < 0 || (tagLength === undefined && found > 0)) return -1
  return from + found
}

/** Lets the oldest lines pass until what is left begins with a tag that JSON may still follow. */
function letGo(state: ScaffoldStripState): string {
  let passed = ''
  while (state.held[0] && (!state.held[0].isTag || state.held.length > LOOK_LINES))
    passed += state.held.shift()?.text ?? ''
  return passed
}

/** Drops JSON up to its end, or all there is; answers where that is. */
function dropJson(text: string, start: number, state: ScaffoldStripState): number {
  let at = start
  while (at < text.length && state.inFabJson) {
    const char = text[at]
    at += 1
    if (state.fabEscaped) state.fabEscaped = false
    else if (state.fabInString) {
      state.fabEscaped = char === '\\'
      state.fabInString = char !== '"'
    } else if (char === '"') state.fabInString = true
    else if (char === '{' || char === '[') state.fabDepth += 1
    else if (char === '}' || char === ']') {
      state.fabDepth -= 1
      state.inFabJson = state.fabDepth > 0
    }
  }
  state.fabText = state.inFabJson ? state.fabText + text.slice(start, at) : ''
  state.afterFabJson = !state.inFabJson
  return at
}

function dropEmptyEnd(text: string, start: number, state: ScaffoldStripState): number {
  let at = start
  while (at < text.length && ' \t\r'.includes(text[at] ?? '')) at += 1
  if (at === text.length) return at
  state.afterFabJson = false
  if (text[at] === '\n') return at + 1
  state.line = 'passes'
  return at
}
