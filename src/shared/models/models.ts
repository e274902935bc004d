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

type Facts = [
  contextLength?: number,
  answerLimit?: number,
  vision?: boolean,
  price?: ModelPrice,
  noReasoning?: object,
]

const thinkingDisabled = { thinking: { type: 'disabled' } }
const thinkingOff = { enable_thinking: false }
const unknown = undefined
const defaultPrice = usd(0.00015, 0.0006)

/**
 * What is known of models. A row stands for all models whose names begin like this, in this version or a later one: of
 * the rows that fit, the one with the longest name counts, then the one with the latest version. To add a model, add a
 * row here, and one in `modelMenu.ts` if the user should be able to choose it without having connected its service.
 */
// prettier-ignore
const models: Record<string, Facts> = {
  // name                context    answer   images   price for 1,000 tokens      reasoning off
  'gpt-3.5':             [16_385,    4_096,   false,   usd(0.0015, 0.002)],
  'gpt-4':               [8_192,     unknown, false,   usd(0.03, 0.06)],
  'gpt-4-turbo':         [128_000,   4_096,   true,    usd(0.01, 0.03)],
  'gpt-4o':              [128_000,   16_384,  true,    usd(0.005, 0.015)],
  'gpt-4o-mini':         [128_000,   16_384,  true,    defaultPrice],
  'gpt-4.1':             [1_047_576, 32_768,  true,    usd(0.002, 0.008)],
  'gpt-4.1-mini':        [1_047_576, 32_768,  true,    usd(0.0004, 0.0016)],
  'gpt-4.1-nano':        [1_047_576, 32_768,  true,    usd(0.0001, 0.0004)],
  'gpt-5':               [400_000,   128_000, true,    usd(0.00125, 0.01)],
  'gpt-5-chat':          [128_000,   16_384,  true,    usd(0.00125, 0.01)],
  'gpt-5-codex':         [400_000,   128_000, true,    usd(0.00125, 0.01)],
  'gpt-5-mini':          [400_000,   128_000, true,    usd(0.00025, 0.002)],
  'gpt-5-nano':          [400_000,   128_000, true,    usd(0.00005, 0.0004)],
  'gpt-5.4':             [1_050_000, 128_000, true,    usd(0.0025, 0.015)],
  'gpt-5.4-mini':        [400_000,   128_000, true,    usd(0.00075, 0.0045)],
  'gpt-5.4-nano':        [400_000,   128_000, true,    usd(0.0002, 0.00125)],
  'gpt-5.5':             [1_050_000, 128_000, true,    usd(0.005, 0.03)],
  'gpt-5.6':             [1_050_000, 128_000, true,    usd(0.004, 0.02)],
  'gpt-5.6-luna':        [1_050_000, 128_000, true,    usd(0.0002, 0.0012)],
  'gpt-5.6-terra':       [1_050_000, 128_000, true,    usd(0.002, 0.012)],
  'gpt-6':               [1_050_000, 128_000, true,    usd(0.002, 0.01)],
  'gpt-6-astra':         [1_050_000, 128_000, true,    usd(0.01, 0.05)],
  'gpt-6-luna':          [1_050_000, 128_000, true,    usd(0.0001, 0.0005)],
  'gpt-oss':             [131_072,   unknown, false],
  'o1':                  [200_000,   100_000, true,    usd(0.015, 0.06)],
  'o3':                  [200_000,   100_000, true,    usd(0.002, 0.008)],
  'o1-mini':             [128_000,   65_536,  false,   usd(0.0011, 0.0044)],
  'o3-mini':             [200_000,   100_000, false,   usd(0.0011, 0.0044)],
  'o4-mini':             [200_000,   100_000, true,    usd(0.0011, 0.0044)],

  'claude-':             [200_000,   unknown, true],
  'claude-3-opus':       [200_000,   4_096,   true,    usd(0.015, 0.075)],
  'claude-3-sonnet':     [200_000,   4_096,   true,    usd(0.003, 0.015)],
  'claude-3-haiku':      [200_000,   4_096,   true,    usd(0.00025, 0.00125)],
  'claude-3.5-sonnet':   [200_000,   8_192,   true,    usd(0.003, 0.015)],
  'claude-3.5-haiku':    [200_000,   8_192,   true,    usd(0.0008, 0.004)],
  'claude-3.7-sonnet':   [200_000,   64_000,  true,    usd(0.003, 0.015)],
  'claude-haiku-4':      [200_000,   64_000,  true,    usd(0.001, 0.005)],
  'claude-sonnet-4':     [200_000,   64_000,  true,    usd(0.003, 0.015)],
  'claude-sonnet-4.6':   [1_000_000, 128_000, true,    usd(0.003, 0.015)],
  'claude-sonnet-5':     [1_000_000, 128_000, true,    usd(0.002, 0.01)],
  'claude-opus-4':       [200_000,   32_000,  true,    usd(0.015, 0.075)],
  'claude-opus-4.5':     [200_000,   64_000,  true,    usd(0.005, 0.025)],
  'claude-opus-4.6':     [1_000_000, 128_000, true,    usd(0.005, 0.025)],
  'claude-opus-5.5':     [1_000_000, 128_000, true,    usd(0.004, 0.02)],
  'claude-fable-5':      [1_000_000, 128_000, true,    usd(0.01, 0.05)],
  'claude-mythos-5':     [1_000_000, 128_000, true,    usd(0.01, 0.05)],

  'deepseek-':           [131_072],
  'deepseek-chat':       [128_000,   8_192,   false,   usd(0.00014, 0.00028)],
  'deepseek-coder':      [128_000,   8_192,   false,   usd(0.00014, 0.00028)],
  'deepseek-reasoner':   [128_000,   65_536,  false,   usd(0.00055, 0.00219)],
  'deepseek-v3':         [131_072,   unknown, false],
  'deepseek-v4':         [1_000_000, 384_000, false,   usd(0.00132, 0.00396),      thinkingDisabled],
  'deepseek-v4-flash':   [1_000_000, 384_000, unknown, usd(0.0003, 0.0012),        thinkingDisabled],
  'deepseek-v4.1-flash': [1_000_000, 384_000, true,    usd(0.0003, 0.0012),        thinkingDisabled],
  'deepseek-flash':      [1_000_000, 384_000, true,    usd(0.0003, 0.0012),        thinkingDisabled],

  'glm-':                [128_000,   4_095,   false],
  'glm-4-flash':         [128_000,   4_095,   false,   cny(0.0001, 0.0003)],
  'glm-4.5':             [131_072,   98_304,  false,   usd(0.0006, 0.0022),        thinkingDisabled],
  'glm-4.5-flash':       [131_072,   98_304,  false,   cny(0.0005, 0.0015),        thinkingDisabled],
  'glm-4.6':             [200_000,   131_072, false,   usd(0.0006, 0.0022),        thinkingDisabled],
  'glm-4.7-flash':       [200_000,   131_072, false,   cny(0.0005, 0.0015),        thinkingDisabled],
  'glm-5':               [200_000,   131_072, false,   usd(0.0014, 0.0044),        thinkingDisabled],
  'glm-5.2':             [1_000_000, 131_072, false,   usd(0.0014, 0.0044),        thinkingDisabled],
  'glm-5.3':             [1_000_000, 131_072, false,   usd(0.0014, 0.0044),        thinkingDisabled],
  'glm-5.3-flash':       [1_000_000, 131_072, true,    usd(0.00015, 0.0005),       thinkingDisabled],
  'glm-4v':              [unknown,   unknown, true],
  'glm-4.5v':            [64_000,    16_384,  true,    usd(0.0006, 0.0018),        thinkingDisabled],
  'glm-4.6v':            [128_000,   32_768,  true,    usd(0.0003, 0.0009),        thinkingDisabled],
  'glm-5v':              [200_000,   131_072, true,    usd(0.0012, 0.004),         thinkingDisabled],

  'agnes-':              [128_000,   8_192,   unknown, usd(0, 0)],
  'agnes-1':             [128_000,   4_096,   unknown, usd(0, 0)],
  'agnes-2':             [128_000,   8_192,   unknown, usd(0, 0)],

  'gemini-':             [1_048_576, 65_536,  true,    usd(0.00125, 0.01)],
  'gemini-1':            [1_048_576, 8_192,   true,    usd(0.0001, 0.0004)],
  'gemini-2.5':          [1_048_576, 65_536,  true,    usd(0.00125, 0.01)],
  'gemini-2.5-flash':    [1_048_576, 65_536,  true,    usd(0.0003, 0.0025)],
  'gemini-3':            [1_048_576, 65_536,  true,    usd(0.002, 0.012)],
  'gemini-3-flash':      [1_048_576, 65_536,  true,    usd(0.00075, 0.00375)],

  'qwen-max':            [32_768,    8_192,   false,   usd(0.0016, 0.0064)],
  'qwen-plus':           [1_000_000, 32_768,  false,   usd(0.0004, 0.0012),        thinkingOff],
  'qwen-turbo':          [131_072,   8_192,   false,   usd(0.00005, 0.0002),       thinkingOff],
  'qwen-flash':          [1_000_000, 32_768,  false,   unknown,                    thinkingOff],
  'qwen-vl':             [131_072,   unknown, true],
  'qwen-coder':          [131_072,   unknown, false],
  'qwen2':               [131_072],
  'qwq':                 [131_072],
  'qwen3':               [131_072,   unknown, unknown, unknown,                    thinkingOff],
  'qwen3-next':          [262_144,   unknown, false,   unknown,                    thinkingOff],
  'qwen3-vl':            [131_072,   unknown, true,    unknown,                    thinkingOff],
  'qwen2.5-coder':       [131_072,   unknown, false],
  'qwen3-coder':         [262_144,   65_536,  false],
  'qwen3-coder-plus':    [1_000_000, 65_536,  false],
  'qwen3-coder-flash':   [1_000_000, 65_536,  false],
  'qwen3-max':           [262_144,   32_768,  false,   unknown,                    thinkingOff],
  'qwen3.5':             [262_144,   unknown, unknown, unknown,                    thinkingOff],
  'qwen3.5-plus':        [1_000_000, 64_000,  true,    unknown,                    thinkingOff],
  'qwen3.5-flash':       [1_000_000, 64_000,  true,    unknown,                    thinkingOff],
  'qwen3.7-max':         [1_000_000, 65_536,  false,   usd(0.0025, 0.0075),        thinkingOff],
  'qwen3.8-flash':       [1_000_000, 131_072, true,    unknown,                    thinkingOff],
  'qwen3.8-max':         [1_000_000, 131_072, true,    unknown,                    thinkingOff],

  'moonshot-v1':         [131_072],
  'moonshot-v1-8k':      [8_192],
  'moonshot-v1-32k':     [32_768],
  'kimi-':               [131_072],
  'kimi-k2':             [262_144,   unknown, false],
  'kimi-k2.5':           [262_144,   unknown, true,    usd(0.0006, 0.003),         thinkingDisabled],
  'kimi-k3':             [1_048_576, 131_072, true,    usd(0.003, 0.015),          thinkingDisabled],

  'doubao-':             [131_072],
  'doubao-seed':         [256_000],
  'doubao-seed-1.6':     [256_000,   32_000,  true],
  'doubao-seed-1.8':     [256_000,   64_000,  true],

  'codestral':           [256_000,   unknown, false],
  'devstral':            [131_072],
  'magistral':           [131_072],
  'ministral':           [131_072],
  'mistral':             [131_072],
  'mistral-large':       [262_144,   unknown, true],
  'mistral-medium':      [262_144,   unknown, true],
  'grok-':               [131_072],
  'grok-code':           [256_000],
  'grok-4':              [256_000],
  'grok-4.3':            [1_000_000, unknown, true],
  'grok-4.5':            [500_000,   unknown, true],
  'minimax-m2':          [204_800,   131_072, false,   usd(0.0003, 0.0012)],
  'minimax-m3':          [1_000_000, 128_000, true,    usd(0.0003, 0.0012)],
  'mimo-v2':             [262_144,   65_536],
  'mimo-v2.5':           [1_000_000, 131_072],
  'step-3.5':            [256_000],
  'step-5':              [1_000_000],
  'llama3':              [131_072],
  'llama-3':             [131_072],
  'meta-llama-3':        [131_072],
}

/** A model's name with "#" for its version, which makes the names of a family comparable. */
interface ParsedName {
  family: string
  version: number
}

function parseName(name: string): ParsedName {
  // Also as in "claude-opus-4-5", but neither a date nor a size such as "8b" belongs to the version.
  const [version = '', major = 0, minor = 0] =
    /(\d+)(?:\.(?=\d)|-(?=\d\d?(?![\da-z])))?(\d+)?/.exec(name) ?? []
  return {
    family: version ? name.replace(version, '#') : name,
    version: Number(major) * 1000 + Number(minor),
  }
}

/** Whether a model belongs to the same family as another one, in its version or a later one. */
export function isSince(name: string, oldest: string): boolean {
  const [model, other] = [parseName(name), parseName(oldest)]
  return model.family.startsWith(other.family) && model.version >= other.version
}

/** Whether this is a Claude that sets its thinking itself, and so takes neither a budget for it nor a temperature. */
export function thinksAdaptively(name: string): boolean {
  const { family, version } = parseName(name)
  return family.startsWith('claude-') && version >= 4007
}

const rows = Object.entries(models)
  .map(([name, facts]) => ({ ...parseName(name), facts }))
  .sort((one, other) => other.family.length - one.family.length || other.version - one.version)

/** Full names of models that their service only accepts with a release date. */
const fullNames = new Map([
  ['claude-3-opus', 'claude-3-opus-20240229'],
  ['claude-3-sonnet', 'claude-3-sonnet-20240229'],
  ['claude-3-haiku', 'claude-3-haiku-20240307'],
  ['claude-3.5-sonnet', 'claude-3-5-sonnet-20241022'],
  ['claude-3-5-sonnet', 'claude-3-5-sonnet-20241022'],
  ['claude-3-5-haiku', 'claude-3-5-haiku-20241022'],
])

/**
 * Returns the known properties of a model. A prefix with the maker's name, as some services use it, is ignored. A model
 * that is newer than all listed ones of its family may have learnt to see.
 */
export function modelFacts(name: string): ModelFacts {
  const { family, version } = parseName(name.toLowerCase().replace(/^.*\//, ''))
  const row = rows.find((each) => family.startsWith(each.family) && each.version <= version)
  if (!row) return {}
  const [contextLength, answerLimit, vision, price, noReasoning] = row.facts
  const newest = rows.find((each) => each.family === row.family)
  const isNewer = row === newest && row.family.includes('#') && version > row.version
  return { contextLength, answerLimit, vision: isNewer && !vision ? undefined : vision, price, noReasoning }
}

/**
 * The tokens that an agent's messages may take if the model's context length is unknown. If the real one is lower, the
 * service rejects the request and reports it.
 */
export const assumedRoom = 96_000

/** Returns the model that comes closest to another one: the same, a later version, or one with a similar name. */
export function closestModel(wanted: string, names: string[]): string | undefined {
  const wordsOf = (name: string) => name.toLowerCase().split(/[^a-z]+/)
  const { version } = parseName(wanted)
  const wantedWords = wordsOf(wanted)
  const likeness = (name: string) => {
    const words = wordsOf(name)
    const shared = words.filter((word) => wantedWords.includes(word))
    return 2 * shared.length - words.length - (parseName(name).version < version ? 2 : 0)
  }
  if (names.includes(wanted)) return wanted
  return names.toSorted((one, other) => likeness(other) - likeness(one))[0]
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
