import { ModelError } from './ModelError'
import { contentOf, textOf } from './messageContent'
import { writeToolsInText } from './writeToolsInText'
import type { LLMMessage, OfferedTool } from './types'

/** Fields that some service or other does not take. */
const optionalFields = [
  'stream_options',
  'max_tokens',
  'temperature',
  'tool_choice',
  'response_format',
  'enable_thinking',
  'thinking',
]

/** What a service has refused so far; later requests do without it. */
export class Refusals {
  /** Whether reasoning goes back to the service: where it is known, always, or never. */
  reasoning: 'known' | 'always' | 'never' = 'known'
  /** How many refusals were noted so far. */
  count = 0
  /** The tools stand in the prompt. */
  toolCalls = false
  private readonly fields = new Set<string>()
  private mixedRoles = false

  /**
   * Notes what a refusal complains of. True when the request is worth repeating.
   * `countBefore` is the count when the request was made: several may be under way at once.
   */
  learn(error: unknown, sent: object, countBefore: number): boolean {
    if (!(error instanceof ModelError) || error.status === undefined) return false
    if (error.failure === 'busy' || error.failure === 'length') return false
    if (this.count > countBefore) return true // the same may have been refused to another request meanwhile
    const isNew = this.note(error.status, error.message, sent)
    if (isNew) this.count++
    return isNew
  }

  private note(status: number, text: string, sent: object): boolean {
    if (text.includes('reasoning_content') && this.reasoning !== 'never') {
      this.reasoning = this.reasoning === 'known' ? 'always' : 'never'
      return true
    }
    if (!this.mixedRoles && /system message|roles must alternate|jinja/i.test(text))
      return (this.mixedRoles = true)
    const field = this.refusedField(status, text, sent)
    if (field) return Boolean(this.fields.add(field))
    if (
      !this.toolCalls &&
      'tools' in sent &&
      /support.*\b(?:tool|function)|(?:tool|function).*support/i.test(text)
    )
      return (this.toolCalls = true)
    return false
  }

  private refusedField(status: number, text: string, sent: object): string | undefined {
    if (status !== 400 && status !== 422) return undefined
    const named = optionalFields.find((field) => field in sent && new RegExp(`\\b${field}\\b`).test(text))
    if (named) return named
    const vague = /unknown|unrecognized|unsupported|invalid/i.test(text) && !/\btools?\b|image/i.test(text)
    return vague && 'stream_options' in sent ? 'stream_options' : undefined
  }

  withoutRefused(body: Record<string, unknown>): Record<string, unknown> {
    return Object.fromEntries(
      Object.entries(body).filter(([name, value]) => value !== undefined && !this.fields.has(name)),
    )
  }

  /** The tools that are still offered as such, and messages that the service takes. */
  adapt(
    messages: LLMMessage[],
    tools: OfferedTool[],
    callsTools = true,
  ): { messages: LLMMessage[]; tools: OfferedTool[] } {
    const isInText = this.toolCalls || !callsTools
    const written = isInText ? writeToolsInText(messages, tools) : messages
    return {
      messages: this.mixedRoles ? simpleRoles(written) : written,
      tools: isInText ? [] : tools,
    }
  }
}

/** One system message at the start, and no neighbours of one role. */
function simpleRoles(messages: LLMMessage[]): LLMMessage[] {
  const simple: LLMMessage[] = []
  for (const message of messages) {
    const last = simple.at(-1)
    const role = message.role === 'system' && last && last.role !== 'system' ? 'user' : message.role
    if (last && last.role === role && role !== 'tool' && !last.tool_calls && !message.tool_calls)
      simple[simple.length - 1] = { role, content: joined(last, message) }
    else simple.push({ ...message, role })
  }
  return simple
}

function joined(first: LLMMessage, second: LLMMessage): LLMMessage['content'] {
  const [one, two] = [contentOf(first), contentOf(second)]
  if (typeof one === 'string' && typeof two === 'string') return `${one}\n\n${two}`
  const blocks = (message: LLMMessage) => {
    const content = contentOf(message)
    return typeof content === 'string' ? [{ type: 'text' as const, text: textOf(message) }] : content
  }
  return [...blocks(first), ...blocks(second)]
}
