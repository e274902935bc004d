/** The most that a model may answer, in tokens. Services refuse a request for more. */
const outputLimits: [RegExp, number][] = [
  [/^gpt-4o|^gpt-4\.1-nano/, 16_384],
  [/^gpt-4\.1/, 32_768],
  [/^gpt-4-turbo|^gpt-3\.5/, 4_096],
  [/^deepseek-(?:chat|coder)$/, 8_192],
  [/^deepseek-reasoner$/, 65_536],
  [/^glm-4\.[5-9]/, 98_304],
  [/^glm-4/, 4_095],
  [/^agnes-/, 8_192],
  [/^gemini-2\.0|^gemini-1/, 8_192],
  [/^gemini-/, 65_536],
  [/^qwen-(?:max|plus|turbo)/, 8_192],
  [/^claude-3-7|^claude-(?:sonnet|haiku)-[4-9]|^claude-opus-4-[5-9]/, 64_000],
  [/^claude-opus-4/, 32_000],
  [/^claude-3-5/, 8_192],
  [/^claude-3/, 4_096],
]

function outputLimit(model: string): number | undefined {
  const name = model.toLowerCase()
  return outputLimits.find(([pattern]) => pattern.test(name))?.[1]
}

/** Nothing when the model's limit is not known: the service's own default then holds. */
export function cappedMaxTokens(model: string, wanted = Infinity): number | undefined {
  const limit = outputLimit(model)
  return limit === undefined ? undefined : Math.min(wanted, limit)
}

/** The field that turns a model's reasoning off, for models that have such a switch. */
export function noReasoningField(model: string): object {
  const name = model.toLowerCase()
  if (/^glm-(?:4\.[5-9]|[5-9])|^kimi-k2\.[5-9]/.test(name)) return { thinking: { type: 'disabled' } }
  if (/^qwen3|^qwen-(?:plus|turbo|flash)/.test(name)) return { enable_thinking: false }
  return {}
}
