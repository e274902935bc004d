/*
 * Builds chat-completions requests from the conversation and leaves the streamed answer to a
 * ChunkReader. Converted messages and tools are remembered by object in weak maps, so a caller
 * that passes the same objects again gets the same converted objects, and entries disappear with
 * their keys. What the service has refused decides how the conversation is adapted and whether
 * reasoning goes along. Reasoning and extra data of earlier calls are looked up by call id, not
 * read from the message.
 */
import type { Answer } from './answer'
import { ChunkReader } from './chunkReader'
import { callArguments, contentOf, repairMessages } from '../request/messageRules'
import { type Endpoint, ModelClient } from './ModelClient'
import { cappedMaxTokens, noReasoningField } from '../../../shared/models/modelTraits'
import type { ChatOptions, LLMMessage, OfferedTool, ProviderConfig, ToolCall } from '../request/types'

/** A message as the service was told it, with what it was made of. */
interface Told {
  /**
   * Holds the content, the calls and the reasoning setting, in the order in which toldMessage
   * compares them.
   */
  from: unknown[]
  message: object
}

/** Speaks the chat-completions protocol, which most services share. */
export class OpenAIProvider extends ModelClient {
  /** Each request repeats the conversation; what has not changed is not made anew. */
  private readonly told = new WeakMap<LLMMessage, Told>()
  /**
   * Tools are found by identity alone, so a tool must not be changed in place once it has been
   * sent.
   */
  private readonly toldTools = new WeakMap<OfferedTool, object>()

  /**
   * A given endpoint replaces the default as a whole: name, address and headers.
   */
  constructor(config: ProviderConfig, endpoint?: Endpoint) {
    super(
      config,
      endpoint ?? {
        name: 'OpenAI',
        url: `${config.baseUrl.replace(/\/+$/, '')}/chat/completions`,
        // Without a key, the header is left out instead of being sent with an empty token.
        headers: (): Record<string, string> =>
          config.apiKey ? { Authorization: `Bearer ${config.apiKey}` } : {},
      },
    )
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown> {
    const { model } = this.config
    const told = this.refusals.adapt(repairMessages(messages), options.tools ?? [])
    // Reasoning is switched off by an explicit false; undefined leaves the model's default. The
    // tool choice is left out together with an empty tool list.
    return {
      model,
      messages: told.messages.map((message) => this.toldMessage(message)),
      stream: true,
      stream_options: { include_usage: true },
      temperature: options.temperature,
      max_tokens: cappedMaxTokens(model, options.maxTokens),
      response_format: options.responseFormat,
      ...(options.enableDeepThink === false ? noReasoningField(model) : {}),
      ...(told.tools.length > 0
        ? { tools: told.tools.map((tool) => this.toldTool(tool)), tool_choice: options.tool_choice }
        : {}),
    }
  }

  protected override reader(answer: Answer): ChunkReader {
    return new ChunkReader(this.name, answer)
  }

  private toldTool(tool: OfferedTool): object {
    const known = this.toldTools.get(tool)
    if (known) return known
    const { name, description, input_schema: parameters } = tool
    const told = {
      type: 'function',
      function: { name: this.toolNames.toldName(name), description, parameters },
    }
    this.toldTools.set(tool, told)
    return told
  }

  private toldMessage(message: LLMMessage): object {
    // The reasoning setting belongs here because a refusal can change it between requests, and
    // messages converted under the old setting must then be made anew.
    const from = [contentOf(message), message.tool_calls, this.refusals.reasoning]
    const known = this.told.get(message)
    // Parts are compared with ===, so strings match by value, but arrays only if they are the same
    // object.
    if (known?.from.every((part, at) => part === from[at])) return known.message
    const told = this.newlyTold(message)
    this.told.set(message, { from, message: told })
    return told
  }

  private newlyTold(message: LLMMessage): object {
    const { role, tool_calls: calls = [], tool_call_id } = message
    const content = contentOf(message)
    if (role === 'tool') return { role, tool_call_id, content }
    // Reasoning is added only to messages with calls.
    if (calls.length === 0) return { role, content }
    return {
      role,
      content,
      ...this.toldReasoning(calls),
      tool_calls: calls.map((call) => this.toldCall(call)),
    }
  }

  private toldCall(call: ToolCall): object {
    const extra = this.earlierCalls.get(call.id)?.extra
    return {
      id: call.id,
      type: 'function',
      function: { name: this.toolNames.toldName(call.function.name), arguments: callArguments(call).text },
      ...(extra === undefined ? {} : { extra_content: extra }),
    }
  }

  /** Reasoning models refuse a conversation in which their own reasoning before a call is missing. */
  private toldReasoning(calls: ToolCall[]): object {
    // The first call's id stands for the whole message, so reasoning is found only if it was
    // recorded under that id.
    const known = calls[0] && this.earlierCalls.get(calls[0].id)?.reasoning
    const { reasoning } = this.refusals
    // With never, nothing is sent. With known, the field appears only if reasoning was recorded.
    // Under another setting it is always present, and is an empty string if nothing was recorded.
    if (reasoning === 'never' || (known === undefined && reasoning === 'known')) return {}
    return { reasoning_content: known ?? '' }
  }
}
