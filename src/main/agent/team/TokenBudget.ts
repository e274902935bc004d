import { addUsage, noUsage, type TokenUsage } from '../../../shared/agent/usage'

export const DEFAULT_BUDGET_LIMIT = 600_000
const ECONOMY_THRESHOLD = 0.8

/** Counts what all roles of a team use against one limit. */
export class TokenBudget {
  usage = noUsage

  constructor(private readonly limit = DEFAULT_BUDGET_LIMIT) {}

  /** All of the total that was no prompt counts as the answer. */
  record({ tokenUsage }: { tokenUsage: Partial<TokenUsage> }): void {
    const { total = 0 } = tokenUsage
    if (total <= 0) return
    const prompt = Math.max(tokenUsage.prompt ?? 0, 0)
    const completion = Math.max(total - prompt, 0)
    const lastPrompt = prompt || undefined
    this.usage = addUsage(this.usage, { ...tokenUsage, prompt, completion, total, lastPrompt })
  }

  get mode(): 'normal' | 'economy' | 'readonly' {
    const ratio = this.limit > 0 ? this.usage.total / this.limit : 0
    if (ratio >= 1) return 'readonly'
    return ratio >= ECONOMY_THRESHOLD ? 'economy' : 'normal'
  }
}
