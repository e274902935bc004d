import type { AnswerCollector } from './AnswerCollector'
import { ChunkReader } from './ChunkReader'
import { callArguments } from '../request/callArguments'
import { contentOf } from '../request/messageContent'
import { repairMessages } from '../request/repairMessages'
import { bearer, type Endpoint, ModelClient } from './ModelClient'
import { versionedAddress } from '../../../shared/models/address'
import type { ChatOptions, LLMMessage, OfferedTool, ProviderConfig, ToolCall } from '../request/types'

/** A message in its wire format, with the values from which it was made. */
interface WireMessage {
  from: unknown[]
  message: object
}

/** Each service accepts one of these two fields. A rejected field is omitted from then on. */
const reasoning = { enable_thinking: true, thinking: { type: 'enabled' } }

/** Uses the chat-completions protocol, which most services support. */
export class OpenAIProvider extends ModelClient {
  /** Caches converted messages, because each request repeats the whole conversation. */
  private readonly wireMessages = new WeakMap<LLMMessage, WireMessage>()
  private readonly wireTools = new WeakMap<OfferedTool, object>()

  constructor(config: ProviderConfig, endpoint?: Endpoint) {
    super(config, endpoint ?? usualEndpoint(config))
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown> {
    const { model } = this.config
    const { callsTools, reasons, noReasoning } = this.facts
    const adapted = this.limits.refusals.adapt(repairMessages(messages), options.tools ?? [], callsTools)
    return {
      model,
      messages: adapted.messages.map((message) => this.wireMessage(message)),
      stream: true,
      stream_options: { include_usage: true },
      temperature: options.temperature,
      max_tokens: this.maxTokens(options),
      response_format: options.responseFormat,
      ...(reasons ? reasoning : options.withoutReasoning ? noReasoning : {}),
      ...(adapted.tools.length > 0
        ? { tools: adapted.tools.map((tool) => this.wireTool(tool)), tool_choice: options.tool_choice }
        : {}),
    }
  }

  protected override reader(answer: AnswerCollector): ChunkReader {
    return new ChunkReader(this.name, answer)
  }

  private wireTool(tool: OfferedTool): object {
    const known = this.wireTools.get(tool)
    if (known) return known
    const { name, description, input_schema: parameters } = tool
    const wireTool = {
      type: 'function',
      function: { name: this.toolNames.wireName(name), description, parameters },
    }
    this.wireTools.set(tool, wireTool)
    return wireTool
  }

  private wireMessage(message: LLMMessage): object {
    const from = [contentOf(message), message.tool_calls, this.limits.refusals.reasoning]
    const known = this.wireMessages.get(message)
    if (known?.from.every((part, at) => part === from[at])) return known.message
    const wireMessage = this.toWireMessage(message)
    this.wireMessages.set(message, { from, message: wireMessage })
    return wireMessage
  }

  private toWireMessage(message: LLMMessage): object {
    const { role, tool_calls: calls = [], tool_call_id } = message
    const content = contentOf(message)
    if (role === 'tool') return { role, tool_call_id, content }
    if (calls.length === 0) return { role, content }
    return {
      role,
      content,
      ...this.wireReasoning(calls),
      tool_calls: calls.map((call) => this.wireCall(call)),
    }
  }

  private wireCall(call: ToolCall): object {
    return {
      id: call.id,
      type: 'function',
      function: { name: this.toolNames.wireName(call.function.name), arguments: callArguments(call).text },
      ...(call.extra === undefined ? {} : { extra_content: call.extra }),
    }
  }

  /** Returns the reasoning before a call. Reasoning models reject a conversation in which it is missing. */
  private wireReasoning(calls: ToolCall[]): object {
    const known = calls[0]?.reasoning
    const { reasoning } = this.limits.refusals
    if (reasoning === 'never' || (known === undefined && reasoning === 'known')) return {}
    return { reasoning_content: known ?? '' }
  }
}

function usualEndpoint({ baseUrl, apiKey }: ProviderConfig): Endpoint {
  const address = baseUrl.replace(/\/+$/, '')
  const versioned = versionedAddress(address)
  return {
    name: 'OpenAI',
    url: `${address}/chat/completions`,
    otherUrl: versioned && `${versioned}/chat/completions`,
    modelsUrl: `${address}/models`,
    headers: () => bearer(apiKey),
  }
}
