import { estimateTokens } from '../../../shared/models/estimateTokens'
import { isRecord, type JsonRecord } from '../../../shared/record'
import { imagesOf, textOf } from './messageContent'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { LLMMessage } from './types'

/** Returns the token counts of an OpenAI-compatible answer; undefined if it has none. */
export function usageFromChunk(chunk: JsonRecord): TokenUsage | undefined {
  if (!isRecord(chunk.usage)) return undefined
  const usage = chunk.usage
  const promptDetails = isRecord(usage.prompt_tokens_details) ? usage.prompt_tokens_details : {}
  const completionDetails = isRecord(usage.completion_tokens_details) ? usage.completion_tokens_details : {}
  const prompt = count(usage.prompt_tokens ?? usage.prompt)
  const completion = count(usage.completion_tokens ?? usage.completion)
  const total = count(usage.total_tokens ?? usage.total) || prompt + completion
  if (total === 0) return undefined
  return {
    prompt,
    completion,
    total,
    lastPrompt: prompt,
    ...whenAboveZero({
      cacheRead: promptDetails.cached_tokens,
      cacheCreation: promptDetails.cache_creation_tokens ?? usage.cache_creation_input_tokens,
      reasoning: completionDetails.reasoning_tokens,
      cacheHitRate: usage.cache_hit_rate,
    }),
    ...(chunk.usage_estimated === true ? { estimated: true } : {}),
  }
}

/** Converts token counts to the format of an OpenAI-compatible answer. */
export function usageInChunk(usage: TokenUsage | undefined): object {
  if (!usage) return {}
  const { prompt, completion, total, cacheRead, cacheCreation, reasoning, estimated } = usage
  return {
    usage: {
      prompt_tokens: prompt,
      completion_tokens: completion,
      total_tokens: total,
      prompt_tokens_details: { cached_tokens: cacheRead, cache_creation_tokens: cacheCreation },
      completion_tokens_details: { reasoning_tokens: reasoning },
    },
    ...(estimated && { usage_estimated: true }),
  }
}

export function whenAboveZero<Name extends string>(figures: Record<Name, unknown>): { [N in Name]?: number } {
  const found: { [N in Name]?: number } = {}
  for (const name in figures) if (count(figures[name]) > 0) found[name] = count(figures[name])
  return found
}

export function count(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : 0
}

/** Estimates the token counts for services that don't report them. */
export function estimateUsage(messages: LLMMessage[], answer: string): TokenUsage {
  const prompt = messages.reduce((sum, message) => sum + tokensOf(message), 0)
  const completion = estimateTokens(answer)
  return { prompt, completion, total: prompt + completion, lastPrompt: prompt, estimated: true }
}

const IMAGE_TOKENS = 1000
const counted = new WeakMap<LLMMessage, number>()

/** Returns the estimated size of a message. Cached, because each round of a task sends all earlier messages. */
export function tokensOf(message: LLMMessage): number {
  const known = counted.get(message)
  if (known !== undefined) return known
  const tokens = estimateTokens(textWithCalls(message)) + IMAGE_TOKENS * imagesOf(message).length + 4
  counted.set(message, tokens)
  return tokens
}

function textWithCalls(message: LLMMessage): string {
  const calls = (message.tool_calls ?? []).map((call) => call.function.name + call.function.arguments)
  return [textOf(message), ...calls, ...thoughtsIn(message.thinking)].join('')
}

/** Returns the texts of the model's thinking, without signatures and encrypted parts. */
function thoughtsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([name, part]) => (withoutText.has(name) ? [] : thoughtsIn(part)))
}

const withoutText = new Set([
  'returnsTo',
  'follows',
  'type',
  'id',
  'format',
  'signature',
  'data',
  'encrypted_content',
])
