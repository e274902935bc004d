/** A list of different texts, which an office file refers to by their positions. */
export class IndexedList {
  private readonly indexes = new Map<string, number>()

  constructor(...first: string[]) {
    for (const text of first) this.indexOf(text)
  }

  get all(): string[] {
    return [...this.indexes.keys()]
  }

  /** Returns the position of a text, and adds it if it is new. */
  indexOf(text: string): number {
    const known = this.indexes.get(text)
    if (known !== undefined) return known
    this.indexes.set(text, this.indexes.size)
    return this.indexes.size - 1
  }
}
