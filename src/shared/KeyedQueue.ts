/** Runs actions with the same key one after the other, and those with different keys side by side. */
export class KeyedQueue {
  private readonly last = new Map<string, Promise<unknown>>()

  /** Returns the action's result, or rejects with its error. A failure doesn't hold up the next action. */
  run<Answer>(key: string, action: () => Answer | Promise<Answer>): Promise<Answer> {
    const mine = this.drained(key).then(action)
    this.last.set(key, mine)
    const leave = () => {
      if (this.last.get(key) === mine) this.last.delete(key)
    }
    mine.then(leave, leave)
    return mine
  }

  /** Resolves when all actions that were queued so far under this key have finished. */
  async drained(key: string): Promise<void> {
    await this.last.get(key)?.catch(() => {})
  }

  async idle(): Promise<void> {
    while (this.last.size > 0) await Promise.allSettled(this.last.values())
  }
}
