/** US dollars for 1,000 tokens: of the prompt, of the answer. */
const prices = new Map<string, readonly [number, number]>([
  ['gpt-4o', [0.005, 0.015]],
  ['gpt-4o-mini', [0.00015, 0.0006]],
  ['gpt-4-turbo', [0.01, 0.03]],
  ['gpt-3.5-turbo', [0.0015, 0.002]],
  ['claude-3-5-sonnet-20241022', [0.003, 0.015]],
  ['claude-3-opus-20240229', [0.015, 0.075]],
  ['claude-3-sonnet-20240229', [0.003, 0.015]],
  ['claude-3-haiku-20240307', [0.00025, 0.00125]],
  ['deepseek-chat', [0.00014, 0.00028]],
  ['deepseek-coder', [0.00014, 0.00028]],
  ['deepseek-reasoner', [0.00055, 0.00219]],
])
const usualPrice = [0.00015, 0.0006] as const

export function calculateCost(
  model: string,
  promptTokens: number,
  completionTokens: number,
): { cost: number; currency: string } {
  const [input, output] = prices.get(model) ?? usualPrice
  const cost = (countOf(promptTokens) / 1000) * input + (countOf(completionTokens) / 1000) * output
  return { cost: Math.round(cost * 10_000) / 10_000, currency: 'USD' }
}

/** Counts come from pages and model services: anything but a finite number above 0 counts as none. */
export function countOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0
}
