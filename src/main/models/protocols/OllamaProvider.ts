/*
 * Translates conversations into requests to Ollama's chat endpoint, and its answer lines back into
 * text, reasoning and tool calls. Before the first chat, the model's context length is requested
 * from the server unless the user has set it, since both the base class and num_ctx depend on it.
 * The body is then built from repaired and adapted messages, and a reader passes each line of the
 * answer to the collector until one is marked as done. The loaded length is kept in the shared
 * limits, not in the client.
 */
import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import type { AnswerCollector } from './AnswerCollector'
import { sizeOf } from '../request/ContextWindow'
import { refusedAnswer } from '../request/ModelError'
import type { Progress } from '../request/streamRequest'
import { callArguments } from '../request/callArguments'
import { storeFacts } from '../request/listedFacts'
import { imagesOf, textOf } from '../request/messageContent'
import { repairMessages } from '../request/repairMessages'
import { type AnswerReader, bearer, ModelClient } from './ModelClient'
import type { ChatOptions, ChatResult, LLMMessage, OfferedTool, ProviderConfig } from '../request/types'
import { count } from '../request/usage'

/**
 * Added to the estimated size of the request, because the context must hold the question and the
 * answer.
 */
const ROOM_FOR_ANSWER = 4096

/** Uses Ollama's own protocol, because only there can a request set the context length. */
export class OllamaProvider extends ModelClient {
  /** The server silently truncates what doesn't fit, so the estimate must fit completely. */
  protected override readonly smallestShareOfEstimate = 1
  /** Whether the context length is known from the user or the server. */
  private isLengthKnown: boolean

  constructor(config: ProviderConfig) {
    const address = `${config.baseUrl.replace(/\/+$|\/(?:v1|api)\/*$/, '')}/api`
    super(config, {
      name: 'Ollama',
      url: `${address}/chat`,
      modelsUrl: `${address}/tags`,
      headers: () => bearer(config.apiKey),
    })
    this.isLengthKnown = config.facts?.contextLength !== undefined
  }

  override async chat(messages: LLMMessage[], options?: ChatOptions): Promise<ChatResult> {
    // This must come before the chat, which relies on the length. If the server doesn't tell it,
    // the flag stays false and the next chat asks again.
    if (!this.isLengthKnown) this.isLengthKnown = await this.askFacts()
    return super.chat(messages, options)
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): JsonRecord {
    const { callsTools, reasons } = this.facts
    const { messages: repaired, tools } = this.limits.refusals.adapt(
      repairMessages(messages),
      options.tools ?? [],
      callsTools,
    )
    // Maps the id of each call to its name on the wire, because a tool result is sent with the
    // tool's name instead of the id. The key can be undefined, since ids are optional in the
    // messages.
    const names = new Map<string | undefined, string>()
    for (const call of repaired.flatMap((message) => message.tool_calls ?? []))
      names.set(call.id, this.toolNames.wireName(call.function.name))
    // Fields that are undefined disappear when the body becomes JSON. "think" is therefore either
    // false or left to the model's default.
    return {
      model: this.config.model,
      messages: repaired.map((message) => this.wireMessage(message, names)),
      stream: true,
      format: options.responseFormat ? 'json' : undefined,
      think: options.withoutReasoning && !reasons ? false : undefined,
      options: { temperature: options.temperature, num_ctx: this.lengthFor(sizeOf(repaired, tools)) },
      tools: tools.length > 0 ? tools.map((tool) => this.wireTool(tool)) : undefined,
    }
  }

  /** Returns undefined for servers that only imitate Ollama: these also list their models in their own format. */
  protected override modelsIn({ data, models }: JsonRecord): unknown {
    return data ? undefined : models
  }

  /**
   * Returns the context length for a request. It is doubled if needed but never lowered, since each change reloads
   * the model.
   */
  private lengthFor(size: number): number {
    const { limits } = this
    // For example, a size of 20_000 needs 24_096, so a loaded length of 16_384 becomes 32_768. The
    // result is kept for later requests, even shorter ones. The length must start above zero, or
    // doubling would never end.
    while (limits.loadedLength < size + ROOM_FOR_ANSWER) limits.loadedLength *= 2
    // Only the returned value is capped: with a maximum of 10_000, a loaded length of 16_384
    // results in 10_000.
    return Math.min(limits.loadedLength, this.context.length)
  }

  /**
   * Reads the model's maximum context length, and whether it sees. Returns false if the server doesn't provide the
   * length.
   */
  private async askFacts(): Promise<boolean> {
    // Any failure, including a redirect or five seconds without an answer, only means that no
    // facts are known. The chat goes on without them.
    const response = await fetch(this.endpoint.url.replace(/chat$/, 'show'), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...this.endpoint.headers() },
      body: JSON.stringify({ model: this.config.model }),
      redirect: 'error',
      signal: AbortSignal.timeout(5_000),
    }).catch(() => undefined)
    const { model_info: facts, capabilities } = parseRecord(await response?.text().catch(() => '')) ?? {}
    // The key starts with the model's family, as in "qwen3.context_length", so only its ending is
    // compared.
    const entry = Object.entries(isRecord(facts) ? facts : {}).find(([name]) =>
      name.endsWith('.context_length'),
    )
    const length = count(entry?.[1])
    // Applies to this client at once, while storeFacts keeps the facts under its configuration.
    if (length > 0) this.context.length = length
    // Stays undefined without a list, so that an unknown ability isn't taken for a missing one.
    const vision = Array.isArray(capabilities) ? capabilities.includes('vision') : undefined
    if (length > 0) storeFacts(this.config, { contextLength: length, vision })
    return length > 0
  }

  /**
   * The name must be converted in the same way as in body, so that calls in the conversation match
   * the offered tools.
   */
  private wireTool({ name, description, input_schema: parameters }: OfferedTool): object {
    return { type: 'function', function: { name: this.toolNames.wireName(name), description, parameters } }
  }

  /**
   * Puts images beside the text as bare base64, and arguments as an object instead of JSON text.
   * The fields of the thinking are those that the reader has collected from an earlier answer.
   */
  private wireMessage(message: LLMMessage, names: Map<string | undefined, string>): object {
    const images = imagesOf(message).map((image) => image.base64)
    const calls = (message.tool_calls ?? []).map((call) => ({
      function: { name: names.get(call.id), arguments: callArguments(call).fields },
    }))
    return {
      role: message.role,
      content: textOf(message),
      ...message.thinking?.fields,
      ...(images.length > 0 ? { images } : {}),
      ...(calls.length > 0 ? { tool_calls: calls } : {}),
      ...(message.role === 'tool' ? { tool_name: names.get(message.tool_call_id) } : {}),
    }
  }

  protected override reader(answer: AnswerCollector): AnswerReader {
    // Calls arrive complete and without a number, so they are counted across all lines of the
    // answer. Otherwise, calls from two lines would share a place.
    let calls = 0
    return {
      read: (line): Progress => {
        const piece = parseRecord(line) ?? {}
        // An error can also arrive as a line within an answer that began successfully, so it is
        // thrown as if the server had refused with status 500.
        if (piece.error) throw refusedAnswer(this.name, 500, line)
        const message = isRecord(piece.message) ? piece.message : {}
        answer.addReasoning(message.thinking)
        // Collected a second time in the wire format, so that wireMessage can return it with the
        // conversation.
        if (typeof message.thinking === 'string')
          answer.fields.thinking = `${String(answer.fields.thinking ?? '')}${message.thinking}`
        answer.addText(message.content)
        for (const call of Array.isArray(message.tool_calls) ? message.tool_calls : [])
          if (isRecord(call) && isRecord(call.function))
            answer.addCall({
              place: calls++,
              name: String(call.function.name ?? ''),
              arguments: JSON.stringify(call.function.arguments ?? {}),
            })
        if (piece.done === true) return readEnd(answer, piece)
        // The answer counts as waiting until the collector has received something.
        return answer.hasBegun ? 'answering' : 'waiting'
      },
    }
  }
}

function readEnd(answer: AnswerCollector, end: JsonRecord): Progress {
  const prompt = count(end.prompt_eval_count)
  const completion = count(end.eval_count)
  // If both counts are zero, no usage is set, instead of claiming that the answer took no tokens.
  if (prompt + completion > 0)
    answer.usage = { prompt, completion, total: prompt + completion, lastPrompt: prompt }
  // Every reason except "length" becomes "stop", even after tool calls.
  answer.finishReason = end.done_reason === 'length' ? 'length' : 'stop'
  return 'ended'
}
