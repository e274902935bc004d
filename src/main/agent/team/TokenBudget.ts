import type { TokenUsage } from '../../../shared/agent/usage'

export const DEFAULT_BUDGET_LIMIT = 600_000
const ECONOMY_THRESHOLD = 0.8

/** Counts what all roles of a team use against one limit. */
export class TokenBudget {
  private used = 0
  private promptUsed = 0
  private completionUsed = 0
  private cacheReadUsed = 0
  private cacheCreationUsed = 0
  private reasoningUsed = 0
  private cacheHitRateUsed = 0
  private lastPrompt = 0
  private anyEstimated = false

  constructor(private readonly limit = DEFAULT_BUDGET_LIMIT) {}

  record({ tokenUsage }: { tokenUsage: Partial<TokenUsage> }): void {
    const { total = 0, cacheRead = 0, cacheCreation = 0, reasoning = 0, cacheHitRate = 0 } = tokenUsage
    if (total <= 0) return
    const prompt = Math.max(tokenUsage.prompt ?? 0, 0)
    this.used += total
    this.promptUsed += prompt
    this.completionUsed += Math.max(total - prompt, 0)
    this.cacheReadUsed += cacheRead
    this.cacheCreationUsed += cacheCreation
    this.reasoningUsed += reasoning
    this.cacheHitRateUsed = Math.max(this.cacheHitRateUsed, cacheHitRate)
    if (prompt > 0) this.lastPrompt = prompt
    if (tokenUsage.estimated) this.anyEstimated = true
  }

  get mode(): 'normal' | 'economy' | 'readonly' {
    const ratio = this.limit > 0 ? this.used / this.limit : 0
    if (ratio >= 1) return 'readonly'
    return ratio >= ECONOMY_THRESHOLD ? 'economy' : 'normal'
  }

  get usage(): TokenUsage {
    const counts = {
      cacheRead: this.cacheReadUsed,
      cacheCreation: this.cacheCreationUsed,
      reasoning: this.reasoningUsed,
      cacheHitRate: this.cacheHitRateUsed,
      lastPrompt: this.lastPrompt,
    }
    return {
      prompt: this.promptUsed,
      completion: this.completionUsed,
      total: this.used,
      ...Object.fromEntries(Object.entries(counts).filter(([, count]) => count > 0)),
      ...(this.anyEstimated && { estimated: true }),
    }
  }
}
