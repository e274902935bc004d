/** Limits the time that a task works. While a question waits for the user, the time stands still. */
export class WorkClock {
  private questions = 0
  private leftMs = 0
  private runningSince = 0
  private onLimit?: () => void
  private timer?: NodeJS.Timeout

  /** The clock of a task inside another stops the outer one, too. */
  constructor(private readonly outer?: WorkClock) {}

  /** Calls back once the task has worked for so long. Returns the function that calls it off. */
  limit(ms: number, onLimit: () => void): () => void {
    this.leftMs = ms
    this.onLimit = onLimit
    this.run()
    return () => {
      clearTimeout(this.timer)
      this.onLimit = undefined
    }
  }

  /** Stands still until the question is settled. */
  async during<Answer>(question: Promise<Answer>): Promise<Answer> {
    this.pause()
    try {
      return await question
    } finally {
      this.resume()
    }
  }

  private pause(): void {
    this.outer?.pause()
    if (this.questions++ > 0) return
    clearTimeout(this.timer)
    this.leftMs -= Date.now() - this.runningSince
  }

  private resume(): void {
    this.outer?.resume()
    if (--this.questions === 0) this.run()
  }

  private run(): void {
    this.runningSince = Date.now()
    if (this.onLimit && this.questions === 0) this.timer = setTimeout(this.onLimit, Math.max(this.leftMs, 0))
  }
}
