/** Limits the working time of a task. The clock is paused while a question waits for the user. */
export class WorkClock {
  private questions = 0
  private leftMs = 0
  private runningSince = 0
  private onLimit?: () => void
  private timer?: NodeJS.Timeout

  /** Pausing the clock of a nested task also pauses that of its parent. */
  constructor(private readonly outer?: WorkClock) {}

  /** Calls `onLimit` after `ms` of working time. Returns a function that cancels the limit. */
  limit(ms: number, onLimit: () => void): () => void {
    this.leftMs = ms
    this.onLimit = onLimit
    this.run()
    return () => {
      clearTimeout(this.timer)
      this.onLimit = undefined
    }
  }

  /** Pauses the clock until the question is settled. */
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
