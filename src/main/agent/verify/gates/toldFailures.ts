const mostKept = 1000

/** The checks with old failures of which the model of a conversation has heard: once is enough. */
class ToldFailures {
  private readonly keys = new Set<string>()

  /** Returns whether this is the first time. */
  add(...place: string[]): boolean {
    const key = place.join('\n')
    if (this.keys.has(key)) return false
    this.keys.add(key)
    for (const oldest of this.keys) if (this.keys.size > mostKept) this.keys.delete(oldest)
    return true
  }
}

export const toldFailures = new ToldFailures()
