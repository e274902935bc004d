import { type ModelPrice, priceOf } from '../../../shared/models/models'

/** Costs and budgets are estimates in US dollars, so a fixed exchange rate is precise enough. */
const dollarsIn: Record<ModelPrice['currency'], number> = { USD: 1, CNY: 0.14 }

export function calculateCost(
  model: string,
  promptTokens: number,
  completionTokens: number,
): { cost: number; currency: string } {
  const { inputPer1K, outputPer1K, currency } = priceOf(model)
  const cost = (countOf(promptTokens) / 1000) * inputPer1K + (countOf(completionTokens) / 1000) * outputPer1K
  return { cost: Math.round(cost * dollarsIn[currency] * 10_000) / 10_000, currency: 'USD' }
}

/** Validates a token count from a page or model service. Returns 0 unless it is a finite number above 0. */
export function countOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0
}
