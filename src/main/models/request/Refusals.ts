import { isRecord, type JsonRecord } from '../../../shared/record'
import { currentTask } from '../../base/program/taskContext'
import type { ModelError } from './ModelError'
import { contentOf, textOf } from './messageContent'
import { writeToolsInText } from './writeToolsInText'
import type { LLMMessage, OfferedTool } from './types'

/** Fields that some services reject. */
const optionalFields = [
  'stream_options',
  'max_tokens',
  'temperature',
  'tool_choice',
  'tool_stream',
  'response_format',
  'enable_thinking',
  'reasoning',
  'thinking',
]

/**
 * How the model's thinking is returned with its earlier answers: as far as it is known, with an empty text where there
 * is none, or not at all.
 */
type ReturnedThinking = 'known' | 'filled' | 'none'

/** Remembers what a service has rejected, so that later requests omit it. */
export class Refusals {
  /** What is returned in conversations in which the service has refused the usual form. */
  private readonly thinkingIn = new Map<string | undefined, ReturnedThinking>()
  /** Whether each answer with calls must have a signature, even if it comes from another model. */
  needsSignatures = false
  /** Whether tools without arguments must have no schema. */
  rejectsEmptySchemas = false
  /** The number of refusals so far. */
  count = 0
  /** Whether tool calls were rejected, so that the tools are described in the prompt. */
  private rejectsToolCalls = false
  private readonly fields = new Set<string>()
  private rejectsMixedRoles = false

  returnedThinking(usual: ReturnedThinking = 'known'): ReturnedThinking {
    return this.thinkingIn.get(currentTask()?.conversationId) ?? usual
  }

  /**
   * Learns from a refusal. Returns true if the request should be repeated. `countBefore` is the count when the
   * request was sent, since several requests can be in progress.
   */
  learn({ status, failure, message }: ModelError, sent: JsonRecord, countBefore: number): boolean {
    if (status === undefined || failure === 'busy' || failure === 'content') return false
    if (this.count > countBefore) return true // another request has already caused an update
    const isNew = this.update(status, message, sent)
    if (isNew) this.count++
    return isNew
  }

  private update(status: number, text: string, sent: JsonRecord): boolean {
    if (!this.needsSignatures && text.includes('thought_signature')) {
      this.needsSignatures = true
      return true
    }
    if (!this.rejectsEmptySchemas && text.includes('properties: should be non-empty')) {
      this.rejectsEmptySchemas = true
      return true
    }
    if (isAboutThinking(text) && this.returnedThinking() !== 'none') {
      const canFill = text.includes('reasoning_content') && lacksReasoning(sent)
      this.thinkingIn.set(currentTask()?.conversationId, canFill ? 'filled' : 'none')
      return true
    }
    if (!this.rejectsMixedRoles && /system message|roles must alternate|jinja/i.test(text)) {
      this.rejectsMixedRoles = true
      return true
    }
    const field = this.refusedField(status, text, sent)
    if (field) {
      this.fields.add(field)
      return true
    }
    const isAboutTools = /support.*\b(?:tool|function)|(?:tool|function).*support/i.test(text)
    if (this.rejectsToolCalls || !isAboutTools || !('tools' in sent)) return false
    this.rejectsToolCalls = true
    return true
  }

  private refusedField(status: number, text: string, sent: JsonRecord): string | undefined {
    if (status !== 400 && status !== 422) return undefined
    return optionalFields.find((field) => field in sent && new RegExp(`\\b${field}\\b`).test(text))
  }

  withoutRefused(body: Record<string, unknown>): Record<string, unknown> {
    return Object.fromEntries(
      Object.entries(body).filter(([name, value]) => value !== undefined && !this.fields.has(name)),
    )
  }

  /** Converts messages so that the service accepts them, and returns the tools that can still be sent as a field. */
  adapt(
    messages: LLMMessage[],
    tools: OfferedTool[],
    callsTools = true,
  ): { messages: LLMMessage[]; tools: OfferedTool[] } {
    const isInText = this.rejectsToolCalls || !callsTools
    const written = isInText ? writeToolsInText(messages, tools) : messages
    return {
      messages: this.rejectsMixedRoles ? simpleRoles(written) : written,
      tools: isInText ? [] : tools,
    }
  }
}

/** Whether a service refuses the thinking in a conversation, or misses it. */
const isAboutThinking = (text: string): boolean =>
  /\breasoning(?:_content|_details)?\b(?!\.)|encrypted[_ ]content|\bmessages\.\d+\b.*\bthinking\b/s.test(text)

const lacksReasoning = ({ messages }: JsonRecord): boolean =>
  Array.isArray(messages) &&
  messages.some(
    (message) => isRecord(message) && message.role === 'assistant' && !('reasoning_content' in message),
  )

/** Merges messages, so that there is one system message at the start and no two messages of a role in a row. */
function simpleRoles(messages: LLMMessage[]): LLMMessage[] {
  const simple: LLMMessage[] = []
  for (const message of messages) {
    const last = simple.at(-1)
    const role = message.role === 'system' && last && last.role !== 'system' ? 'user' : message.role
    if (last && last.role === role && role !== 'tool' && !last.tool_calls && !message.tool_calls)
      simple[simple.length - 1] = { role, content: mergedContent(last, message) }
    else simple.push({ ...message, role })
  }
  return simple
}

function mergedContent(first: LLMMessage, second: LLMMessage): LLMMessage['content'] {
  const [one, two] = [contentOf(first), contentOf(second)]
  if (typeof one === 'string' && typeof two === 'string') return `${one}\n\n${two}`
  const blocks = (message: LLMMessage) => {
    const content = contentOf(message)
    return typeof content === 'string' ? [{ type: 'text' as const, text: textOf(message) }] : content
  }
  return [...blocks(first), ...blocks(second)]
}
