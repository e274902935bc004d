import { type JsonRecord, parseRecord } from '../../../shared/record'
import type { ContentBlock, LLMMessage, OfferedTool, ToolCall } from './types'

/**
 * Makes a message list acceptable to any service: every tool call is followed by its answer, no
 * answer stands without its call, and no message is blank.
 */
export function repairMessages(messages: LLMMessage[]): LLMMessage[] {
  return messages.flatMap((message, at) => {
    if (message.role === 'tool') return []
    const calls = message.tool_calls ?? []
    if (calls.length > 0) return [message, ...answersTo(calls, messages, at + 1)]
    return isBlank(contentOf(message)) ? [] : [message]
  })
}

/** The answers stand before the next message with calls, perhaps with other messages between them. */
function answersTo(calls: ToolCall[], messages: LLMMessage[], from: number): LLMMessage[] {
  const answers = new Map<string | undefined, LLMMessage>()
  for (let at = from; at < messages.length; at++) {
    const message = messages[at]
    if (message?.tool_calls && message.tool_calls.length > 0) break
    if (message?.role === 'tool') answers.set(message.tool_call_id, message)
  }
  return calls.map(
    (call) => answers.get(call.id) ?? { role: 'tool', tool_call_id: call.id, content: '（未执行）' },
  )
}

export function contentOf(message: LLMMessage): string | ContentBlock[] {
  return message.contentBlocks && message.contentBlocks.length > 0 ? message.contentBlocks : message.content
}

/** The texts of a message, without its images. */
export function textOf(message: LLMMessage): string {
  const content = contentOf(message)
  if (typeof content === 'string') return content
  return content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n')
}

/** The images of a message as {type, base64}. */
export function imagesOf(message: LLMMessage): { type: string; base64: string }[] {
  const content = contentOf(message)
  if (typeof content === 'string') return []
  return content.flatMap((block) => {
    const parts = block.type === 'image_url' ? /^data:([^;,]+);base64,/.exec(block.image_url.url) : null
    if (!parts || block.type !== 'image_url') return []
    return [{ type: parts[1] ?? '', base64: block.image_url.url.slice(parts[0].length) }]
  })
}

function isBlank(content: string | ContentBlock[]): boolean {
  return typeof content === 'string' ? content.trim() === '' : content.length === 0
}

interface ReadArguments {
  fields: JsonRecord
  text: string
}

const argumentsRead = new WeakMap<ToolCall, ReadArguments>()

/** A call's arguments, none when they cannot be read. Read once, since each round sends all earlier calls. */
export function callArguments(call: ToolCall): ReadArguments {
  const known = argumentsRead.get(call)
  if (known) return known
  const fields = parseRecord(call.function.arguments)
  const read = fields ? { fields, text: call.function.arguments } : { fields: {}, text: '{}' }
  argumentsRead.set(call, read)
  return read
}

/** Services take only letters, digits, "_" and "-" in a tool's name, and at most 64 of them. */
export class ToolNames {
  private readonly told = new Map<string, string>()
  private readonly real = new Map<string, string>()

  /** Names that fit come first, so that no other takes their place. */
  offer(tools: OfferedTool[]): void {
    const fits = (tool: OfferedTool) => /^[\w-]{1,64}$/.test(tool.name)
    for (const tool of [...tools.filter(fits), ...tools.filter((tool) => !fits(tool))])
      this.toldName(tool.name)
  }

  /** What the service is told; the same each time. */
  toldName(name: string): string {
    const known = this.told.get(name)
    if (known !== undefined) return known
    const plain = name.replace(/[^\w-]/g, '_').slice(0, 64) || '_'
    let told = plain
    for (let n = 2; this.real.has(told); n++) told = `${plain.slice(0, 61)}_${n}`
    this.told.set(name, told)
    this.real.set(told, name)
    return told
  }

  realName = (told: string): string => this.real.get(told) ?? told
}
