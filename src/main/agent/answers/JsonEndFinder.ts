/** Finds the end of a JSON value that is streamed in pieces. */
export class JsonEndFinder {
  private depth = 0
  private isInString = false
  private isEscaped = false
  private isOver = false

  /** Returns the part of the next piece that comes after the end of the value. */
  read(piece: string): string {
    let at = 0
    while (at < piece.length && !this.isOver) this.readCharacter(piece[at++])
    return piece.slice(at)
  }

  private readCharacter(char: string | undefined): void {
    if (this.isEscaped) this.isEscaped = false
    else if (this.isInString && char === '\\') this.isEscaped = true
    else if (char === '"') this.isInString = !this.isInString
    else if (this.isInString) return
    else if (char === '{' || char === '[') this.depth++
    else if (char === '}' || char === ']') this.isOver = --this.depth === 0
  }
}
