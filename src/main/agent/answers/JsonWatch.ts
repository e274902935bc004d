import { argumentKeys, envelopeKeys } from './callShapes'

const toolKeys = ['tool', 'toolName', 'function', '_call', '_calls', ...envelopeKeys]
/** Under these keys a call holds more than a text. */
const openKeys = new Set([...toolKeys, ...argumentKeys])
/** A call names its tool among its first fields. */
const firstFields = 4

/** Reads JSON as it comes, up to its end, and says as early as it can that it is no tool call. */
export class JsonWatch {
  /** What was read since the last `forget`. */
  text = ''
  isOver = false
  mayBeCall = true
  private depth = 0
  /** How deep the fields of the first object lie: one further down in a list. */
  private fieldDepth = 0
  private isInString = false
  private isEscaped = false
  private word = ''
  private key = ''
  private fields = 0
  private readonly keys = new Set<string>()

  /** Answers how much of the piece belongs to the value. */
  read(piece: string): number {
    let at = 0
    while (at < piece.length && !this.isOver) this.readCharacter(piece[at++] ?? '')
    this.text += piece.slice(0, at)
    return at
  }

  forget(): void {
    this.text = ''
  }

  /** Whether a value that broke off is rather a call than data. */
  get isScrap(): boolean {
    const { size } = this.keys
    return this.mayBeCall && (size === 0 || (size === 1 && this.keys.has('name')) || this.looksLikeCall())
  }

  private readCharacter(char: string): void {
    if (this.isEscaped) this.isEscaped = false
    else if (this.isInString && char === '\\') this.isEscaped = true
    else if (char === '"') this.toggleString()
    else if (this.isInString || /[\w$-]/.test(char)) this.addToWord(char)
    else if (char === '{' || char === '[') this.open(char)
    else if (char === '}' || char === ']') this.close()
    else if (this.depth === this.fieldDepth) this.separate(char)
  }

  private toggleString(): void {
    this.isInString = !this.isInString
    if (this.isInString) this.word = ''
  }

  private addToWord(char: string): void {
    if (this.mayBeCall && this.word.length < 40) this.word += char
  }

  private open(char: string): void {
    if (this.fieldDepth === 0) this.fieldDepth = char === '{' ? 1 : 2
    else if (this.depth === this.fieldDepth && !openKeys.has(this.key))
      this.mayBeCall &&= this.looksLikeCall()
    this.depth++
  }

  private close(): void {
    this.depth--
    this.isOver = this.depth === 0
    if (!this.isOver && this.depth < this.fieldDepth) this.mayBeCall &&= this.looksLikeCall()
  }

  private separate(char: string): void {
    if (char === ':') {
      this.key = this.word
      this.keys.add(this.key)
    }
    if (char === ',' && ++this.fields === firstFields) this.mayBeCall &&= this.looksLikeCall()
    if (char === ':' || char === ',') this.word = ''
  }

  private looksLikeCall(): boolean {
    const has = (keys: string[]) => keys.some((key) => this.keys.has(key))
    return has(toolKeys) || (has(['name']) && has(argumentKeys))
  }
}
