const mostKept = 1000

/**
 * Remembers which old failures the model has already been told about in a conversation, so that it is told only once.
 */
class ToldFailures {
  private readonly keys = new Set<string>()

  /** Returns whether the key is new. */
  add(...place: string[]): boolean {
    const key = place.join('\n')
    if (this.keys.has(key)) return false
    this.keys.add(key)
    for (const oldest of this.keys) if (this.keys.size > mostKept) this.keys.delete(oldest)
    return true
  }
}

export const toldFailures = new ToldFailures()
