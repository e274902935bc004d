const OPEN = '<think>'
const CLOSE = '</think>'

/** Separates the reasoning that some local models write at the beginning of the answer, between two tags. */
export class ThinkTagSplitter {
  private place: 'before' | 'inside' | 'after' = 'before'
  private held = ''

  constructor(
    private readonly onText: (piece: string) => void,
    private readonly onReasoning: (piece: string) => void,
  ) {}

  add(piece: string): void {
    if (this.place === 'after') return this.onText(piece)
    this.held += piece
    if (this.place === 'before') this.findOpening()
    if (this.place === 'inside') this.findClosing()
  }

  /** Passes on text that was held back because it could have been the start of a tag. */
  flush(): void {
    const { held, place } = this
    this.held = ''
    this.place = 'after'
    if (held) (place === 'inside' ? this.onReasoning : this.onText)(held)
  }

  private findOpening(): void {
    const start = this.held.trimStart()
    if (start.startsWith(OPEN)) {
      this.place = 'inside'
      this.held = start.slice(OPEN.length)
    } else if (!OPEN.startsWith(start)) this.flush()
  }

  private findClosing(): void {
    const end = this.held.indexOf(CLOSE)
    const reasoning = this.held.slice(0, end >= 0 ? end : this.held.length - partialTag(this.held))
    if (reasoning) this.onReasoning(reasoning)
    this.held = this.held.slice(end >= 0 ? end + CLOSE.length : reasoning.length)
    if (end < 0) return
    this.place = 'after'
    const text = this.held.trimStart()
    this.held = ''
    if (text) this.onText(text)
  }
}

/** Returns how many characters of the closing tag have arrived. */
function partialTag(text: string): number {
  for (let length = CLOSE.length - 1; length > 0; length--)
    if (text.endsWith(CLOSE.slice(0, length))) return length
  return 0
}
