/** Runs actions on the same thing one after the other, and those on different things side by side. */
export class Turns {
  private readonly last = new Map<string, Promise<unknown>>()

  /** Answers or fails as the action does; a failure doesn't hold up the next. */
  take<Answer>(thing: string, action: () => Answer | Promise<Answer>): Promise<Answer> {
    const turn = this.until(thing).then(action)
    this.last.set(thing, turn)
    const leave = () => {
      if (this.last.get(thing) === turn) this.last.delete(thing)
    }
    turn.then(leave, leave)
    return turn
  }

  /** Resolves when all that was asked for so far is done. */
  async until(thing: string): Promise<void> {
    await this.last.get(thing)?.catch(() => {})
  }

  async untilIdle(): Promise<void> {
    while (this.last.size > 0) await Promise.allSettled(this.last.values())
  }
}

/** Changes of the user's files, by their real paths: the agent's tools, undo and the editor wait for each other. */
export const fileTurns = new Turns()
