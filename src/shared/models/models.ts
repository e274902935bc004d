export interface ModelPrice {
  /** The price for a thousand input tokens; `outputPer1K` is that for output. */
  inputPer1K: number
  outputPer1K: number
  currency: 'USD' | 'CNY'
}

/** The known properties of a model; a missing one is unknown. */
export interface ModelFacts {
  /** The maximum number of tokens in a request and its answer together. */
  contextLength?: number
  /** The maximum number of tokens in an answer. Services reject requests for more. */
  answerLimit?: number
  /** Whether the model accepts images. */
  vision?: boolean
  /** False for a model without native tool calls: its calls are written as text. */
  callsTools?: boolean
  /** Whether requests turn on the model's reasoning. */
  reasons?: boolean
  price?: ModelPrice
  /** Request fields that turn off the model's reasoning. */
  noReasoning?: object
}

type Row = [name: RegExp, ...facts: [number?, number?, boolean?, ModelPrice?, object?]]

const thinkingDisabled = { thinking: { type: 'disabled' } }
const thinkingOff = { enable_thinking: false }
const unknown = undefined
const defaultPrice = usd(0.00015, 0.0006)

/**
 * Every model that the program knows, by the beginning of its name; the first matching row is used.
 * To add a model, add a row here, and one in `modelMenu.ts` if the user should be able to choose it.
 */
// prettier-ignore
const models: Row[] = [
  // name                      context    answer   images   price for 1,000 tokens      reasoning off
  [/^gpt-5.*-chat/,            128_000,   16_384,  true,    usd(0.00125, 0.01)],
  [/^gpt-5-nano/,              400_000,   128_000, true,    usd(0.00005, 0.0004)],
  [/^gpt-5-mini/,              400_000,   128_000, true,    usd(0.00025, 0.002)],
  [/^gpt-5/,                   400_000,   128_000, true,    usd(0.00125, 0.01)],
  [/^gpt-4\.1-nano/,           1_047_576, 32_768,  true,    usd(0.0001, 0.0004)],
  [/^gpt-4\.1-mini/,           1_047_576, 32_768,  true,    usd(0.0004, 0.0016)],
  [/^gpt-4\.1/,                1_047_576, 32_768,  true,    usd(0.002, 0.008)],
  [/^gpt-4o-mini/,             128_000,   16_384,  true,    defaultPrice],
  [/^gpt-4o/,                  128_000,   16_384,  true,    usd(0.005, 0.015)],
  [/^gpt-4-turbo/,             128_000,   4_096,   true,    usd(0.01, 0.03)],
  [/^gpt-4(?:-0|$)/,           8_192,     unknown, false,   usd(0.03, 0.06)],
  [/^gpt-oss/,                 131_072,   unknown, false],
  [/^gpt-3\.5/,                16_385,    4_096,   false,   usd(0.0015, 0.002)],
  [/^o1-mini/,                 128_000,   65_536,  false,   usd(0.0011, 0.0044)],
  [/^o1/,                      200_000,   100_000, true,    usd(0.015, 0.06)],
  [/^o3-mini/,                 200_000,   100_000, false,   usd(0.0011, 0.0044)],
  [/^o4-mini/,                 200_000,   100_000, true,    usd(0.0011, 0.0044)],
  [/^o3/,                      200_000,   100_000, true,    usd(0.002, 0.008)],

  [/^claude-3-opus/,           200_000,   4_096,   true,    usd(0.015, 0.075)],
  [/^claude-3-sonnet/,         200_000,   4_096,   true,    usd(0.003, 0.015)],
  [/^claude-3-haiku/,          200_000,   4_096,   true,    usd(0.00025, 0.00125)],
  [/^claude-3[.-]5-sonnet/,    200_000,   8_192,   true,    usd(0.003, 0.015)],
  [/^claude-3[.-]5-haiku/,     200_000,   8_192,   true,    usd(0.0008, 0.004)],
  [/^claude-3[.-]7/,           200_000,   64_000,  true,    usd(0.003, 0.015)],
  [/^claude-haiku/,            200_000,   64_000,  true,    usd(0.001, 0.005)],
  [/^claude-sonnet/,           200_000,   64_000,  true,    usd(0.003, 0.015)],
  [/^claude-opus-4-[5-9]/,     200_000,   64_000,  true,    usd(0.005, 0.025)],
  [/^claude-opus/,             200_000,   32_000,  true,    usd(0.015, 0.075)],

  [/^deepseek-reasoner$/,      128_000,   65_536,  false,   usd(0.00055, 0.00219)],
  [/^deepseek-(?:chat|coder)$/,128_000,   8_192,   false,   usd(0.00014, 0.00028)],
  [/^deepseek-/,               131_072],

  [/^glm-4\.5v/,               64_000,    16_384,  true,    unknown,                    thinkingDisabled],
  [/^glm-4\.\dv/,              128_000,   32_768,  true,    unknown,                    thinkingDisabled],
  [/^glm-.*\dv/,               unknown,   unknown, true],
  [/^glm-4\.7-flash/,          200_000,   131_072, false,   cny(0.0005, 0.0015),        thinkingDisabled],
  [/^glm-4\.5-flash/,          128_000,   98_304,  false,   cny(0.0005, 0.0015),        thinkingDisabled],
  [/^glm-4\.5/,                128_000,   98_304,  false,   unknown,                    thinkingDisabled],
  [/^glm-(?:4\.[6-9]|[5-9])/,  200_000,   131_072, false,   unknown,                    thinkingDisabled],
  [/^glm-4-flash/,             128_000,   4_095,   false,   cny(0.0001, 0.0003)],
  [/^glm-/,                    128_000,   4_095,   false],

  [/^agnes-1/,                 128_000,   4_096,   unknown, usd(0, 0)],
  [/^agnes-/,                  128_000,   8_192,   unknown, usd(0, 0)],

  [/^gemini-(?:1|2\.0)/,       1_048_576, 8_192,   true,    usd(0.0001, 0.0004)],
  [/^gemini-.*flash/,          1_048_576, 65_536,  true,    usd(0.0003, 0.0025)],
  [/^gemini-/,                 1_048_576, 65_536,  true,    usd(0.00125, 0.01)],

  [/^qwen-max/,                32_768,    8_192,   false],
  [/^qwen-(?:plus|turbo)/,     131_072,   8_192,   false,   unknown,                    thinkingOff],
  [/^qwen-flash/,              1_000_000, unknown, false,   unknown,                    thinkingOff],
  [/^qwen-vl/,                 131_072,   unknown, true],
  [/^qwen3-coder-plus/,        1_000_000, unknown, false],
  [/^qwen3-coder/,             262_144,   unknown, false],
  [/^qwen[\d.]*-coder/,        131_072,   unknown, false],
  [/^qwen3-(?:max|next|vl)/,   262_144,   unknown, unknown, unknown,                    thinkingOff],
  [/^qwen3(?:\.\d|.*-2507)/,   262_144,   unknown, unknown, unknown,                    thinkingOff],
  [/^qwen3/,                   131_072,   unknown, unknown, unknown,                    thinkingOff],
  [/^qw(?:en2|q)/,             131_072],

  [/^moonshot-v1-8k$/,         8_192,     unknown, false],
  [/^moonshot-v1-32k$/,        32_768,    unknown, false],
  [/^moonshot-v1-128k$/,       131_072,   unknown, false],
  [/^kimi-k2\.[5-9]/,          262_144,   unknown, true,    unknown,                    thinkingDisabled],
  [/^kimi-k2/,                 262_144,   unknown, false],
  [/^(?:kimi|moonshot)-/,      131_072],

  [/^doubao-seed/,             262_144],
  [/^doubao-/,                 131_072],

  [/^codestral/,               256_000,   unknown, false],
  [/^m\w+stral|^devstral/,     131_072],
  [/^grok-(?:4|code)/,         256_000],
  [/^grok-/,                   131_072],
  [/^minimax-m2/,              204_800,   unknown, false],
  [/^(?:meta-)?llama-?[34]/,   131_072],
]

/** Full names of models that their service only accepts with a release date. */
const fullNames = new Map([
  ['claude-3-opus', 'claude-3-opus-20240229'],
  ['claude-3-sonnet', 'claude-3-sonnet-20240229'],
  ['claude-3-haiku', 'claude-3-haiku-20240307'],
  ['claude-3.5-sonnet', 'claude-3-5-sonnet-20241022'],
  ['claude-3-5-sonnet', 'claude-3-5-sonnet-20241022'],
  ['claude-3-5-haiku', 'claude-3-5-haiku-20241022'],
])

/** Returns the known properties of a model. A prefix with the maker's name, as some services use it, is ignored. */
export function modelFacts(name: string): ModelFacts {
  const plainName = name.toLowerCase().replace(/^.*\//, '')
  const row = models.find(([pattern]) => pattern.test(plainName))
  const [, contextLength, answerLimit, vision, price, noReasoning] = row ?? []
  return { contextLength, answerLimit, vision, price, noReasoning }
}

/** Returns a model's price. If it is unknown, the price of a typical small model is used. */
export function priceOf(name: string): ModelPrice {
  return modelFacts(name).price ?? defaultPrice
}

/** Returns the model name that the service accepts. */
export function fullModelName(name: string): string {
  return fullNames.get(name) ?? name
}

function usd(inputPer1K: number, outputPer1K: number): ModelPrice {
  return { inputPer1K, outputPer1K, currency: 'USD' }
}

function cny(inputPer1K: number, outputPer1K: number): ModelPrice {
  return { inputPer1K, outputPer1K, currency: 'CNY' }
}
