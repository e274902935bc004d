/*
 * Builds requests for the chat-completions protocol and leaves the reading of the answers to a
 * ChunkReader. For each request, the messages are repaired first and then adapted to what the
 * service has refused before, and only the result is converted to the wire format. Converted
 * messages and tools are cached by object, so an unchanged conversation isn't converted again. The
 * refusals in the shared limits influence the reasoning fields, the signatures and the tool
 * schemas, so they are read anew for each request.
 */
import type { AnswerCollector } from './AnswerCollector'
import { ChunkReader } from './ChunkReader'
import { callArguments } from '../request/callArguments'
import { contentOf, textOf } from '../request/messageContent'
import { repairMessages } from '../request/repairMessages'
import { bearer, type Endpoint, ModelClient } from './ModelClient'
import { versionedAddress } from '../../../shared/models/address'
import { serviceAt } from '../../../shared/models/services'
import type { ChatOptions, LLMMessage, OfferedTool, ProviderConfig, ToolCall } from '../request/types'

/** A message in its wire format, with the values from which it was made. */
interface WireMessage {
  /**
   * Compared with ===, so objects and lists count as unchanged only if they are the same ones.
   */
  from: unknown[]
  message: object
}

/** Each service accepts one of these two fields. A rejected field is omitted from then on. */
const reasoning = { enable_thinking: true, thinking: { type: 'enabled' } }
const reasoningOff = { enable_thinking: false, thinking: { type: 'disabled' } }

/** Replaces the signature of a call that another model has made. */
const noSignature = { google: { thought_signature: 'skip_thought_signature_validator' } }

/** Uses the chat-completions protocol, which most services support. */
export class OpenAIProvider extends ModelClient {
  /** Caches converted messages, because each request repeats the whole conversation. */
  private readonly wireMessages = new WeakMap<LLMMessage, WireMessage>()
  /**
   * A tool must not be changed after its first use, because the object alone is the key here.
   */
  private readonly wireTools = new WeakMap<OfferedTool, object>()
  /**
   * Depends on the configuration that the base class has stored, which works because fields are
   * initialized after super(). With "filled", an empty reasoning is sent where none is known.
   */
  private readonly usualThinking = serviceAt(this.config.baseUrl)?.needsReasoning ? 'filled' : 'known'

  constructor(config: ProviderConfig, endpoint?: Endpoint) {
    super(config, endpoint ?? usualEndpoint(config))
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown> {
    const { model } = this.config
    const { callsTools } = this.facts
    const adapted = this.limits.refusals.adapt(repairMessages(messages), options.tools ?? [], callsTools)
    // Fields that are undefined are absent from the JSON, so a service doesn't see options that
    // weren't set.
    return {
      model,
      messages: adapted.messages.map((message) => this.wireMessage(message)),
      stream: true,
      stream_options: { include_usage: true },
      temperature: options.temperature,
      max_tokens: this.maxTokens(options),
      response_format: options.responseFormat,
      ...this.reasoningSwitch(options),
      ...(adapted.tools.length > 0
        ? {
            tools: adapted.tools.map((tool) => this.acceptedTool(tool)),
            tool_choice: options.tool_choice,
            tool_stream: /\bglm-/i.test(model) ? true : undefined, // otherwise, GLM sends calls only when complete
          }
        : {}),
    }
  }

  /** Returns the fields that turn the model's reasoning on or off. */
  private reasoningSwitch({ withoutReasoning }: ChatOptions): object | undefined {
    const { reasons, noReasoning } = this.facts
    // This comes first, even before the user's setting: if no thinking is returned with the
    // messages, the model's reasoning must be off too. Without any setting, the result adds no
    // fields.
    if (this.returnedThinking === 'none') return reasoningOff
    if (reasons) return reasoning
    return withoutReasoning && noReasoning
  }

  protected override reader(answer: AnswerCollector): ChunkReader {
    return new ChunkReader(this.name, answer)
  }

  private acceptedTool(tool: OfferedTool): object {
    // A schema that doesn't mention properties counts as empty.
    const { properties = {} } = tool.input_schema as { properties?: object }
    if (!this.limits.refusals.rejectsEmptySchemas || Object.keys(properties).length > 0)
      return this.wireTool(tool)
    const { name, description } = tool
    // Bypasses the cache, which contains tools with their schemas.
    return { type: 'function', function: { name: this.toolNames.wireName(name), description } }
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
    const { needsSignatures } = this.limits.refusals
    // Everything that influences the conversion must be listed here, including the state of the
    // refusals. Otherwise, a message that was converted before a refusal would be sent again
    // unchanged.
    const from = [
      contentOf(message),
      message.tool_calls,
      message.thinking,
      this.returnedThinking,
      needsSignatures,
    ]
    const known = this.wireMessages.get(message)
    if (known?.from.every((part, at) => part === from[at])) return known.message
    const wireMessage = this.toWireMessage(message)
    // Replaces the outdated entry, so there is one version per message.
    this.wireMessages.set(message, { from, message: wireMessage })
    return wireMessage
  }

  private toWireMessage(message: LLMMessage): object {
    const { role, tool_calls: calls = [], tool_call_id } = message
    const content = contentOf(message)
    if (role === 'tool') return { role, tool_call_id, content }
    if (role !== 'assistant') return { role, content }
    // The thinking must come after the content, because thinking between tags replaces it with a
    // text that contains both.
    return {
      role,
      content,
      ...this.wireThinking(message),
      ...(calls.length > 0 && { tool_calls: calls.map((call, at) => this.wireCall(call, at === 0)) }),
    }
  }

  /**
   * A getter instead of a field, because a refusal can change the value between two requests.
   */
  private get returnedThinking() {
    return this.limits.refusals.returnedThinking(this.usualThinking)
  }

  /** Returns the fields with the thinking of an answer. Some thinking is a part of the text. */
  private wireThinking(message: LLMMessage): object {
    const { returnedThinking } = this
    if (returnedThinking === 'none') return {}
    const { fields, tagged } = message.thinking ?? {}
    // For example, the thinking "a" and the text "b" become "<think>a</think>", a blank line and
    // "b", which is the form in which the model wrote them.
    if (tagged) return { content: `<think>${tagged}</think>\n\n${textOf(message)}` }
    // The empty reasoning comes first, so that a known one overwrites it.
    return { ...(returnedThinking === 'filled' && { reasoning_content: '' }), ...fields }
  }

  private wireCall(call: ToolCall, isFirst: boolean): object {
    // A signature that came with the call is kept. The substitute is used only if the service
    // demands signatures, and then only for the first call of a message.
    const { extra = isFirst && this.limits.refusals.needsSignatures ? noSignature : undefined } = call
    return {
      id: call.id,
      type: 'function',
      function: { name: this.toolNames.wireName(call.function.name), arguments: callArguments(call).text },
      ...(extra === undefined ? {} : { extra_content: extra }),
    }
  }
}

function usualEndpoint({ baseUrl, apiKey }: ProviderConfig): Endpoint {
  const address = baseUrl.replace(/\/+$/, '')
  // The second address exists only if versionedAddress returns one.
  const versioned = versionedAddress(address)
  return {
    name: 'OpenAI',
    url: `${address}/chat/completions`,
    otherUrl: versioned && `${versioned}/chat/completions`,
    modelsUrl: `${address}/models`,
    headers: () => bearer(apiKey),
  }
}
