const maxKeys = 1000

/**
 * Remembers which old failures the model has already been told about in a conversation, so that it is told only once.
 */
class ReportedFailures {
  private readonly keys = new Set<string>()

  /** Returns whether the key is new. */
  add(...place: string[]): boolean {
    const key = place.join('\n')
    if (this.keys.has(key)) return false
    this.keys.add(key)
    for (const oldest of this.keys) if (this.keys.size > maxKeys) this.keys.delete(oldest)
    return true
  }
}

export const reportedFailures = new ReportedFailures()
