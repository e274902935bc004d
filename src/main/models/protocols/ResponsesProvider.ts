/*
 * Translates between the program's conversation and the items and events of the responses
 * protocol. On the way out, the messages are repaired and adapted to what the service has refused,
 * then each is turned into input items. On the way back, a reader takes the stream line by line
 * and passes text, reasoning, calls and usage to the answer's collector. Reasoning items are
 * collected whole, because a later request returns them among the text and calls of the same
 * assistant message. Tool names go out through the shared name table in both the tool list and the
 * earlier calls, so that the two match.
 */
import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import { answerInOrder } from '../request/answerInOrder'
import { callArguments } from '../request/callArguments'
import { contentOf, textOf } from '../request/messageContent'
import { refusedAnswer } from '../request/ModelError'
import { repairMessages } from '../request/repairMessages'
import type { Progress } from '../request/streamRequest'
import type { ChatOptions, LLMMessage, ProviderConfig } from '../request/types'
import { count, whenAboveZero } from '../request/usage'
import type { AnswerCollector } from './AnswerCollector'
import { type AnswerReader, bearer, ModelClient } from './ModelClient'

/**
 * Uses OpenAI's responses protocol, because newer models refuse tools in chat completions. The service stores nothing:
 * it returns its reasoning encrypted, and gets it back with the conversation.
 */
export class ResponsesProvider extends ModelClient {
  constructor(config: ProviderConfig) {
    // Trailing slashes are removed, so that an address ending in /v1/ doesn't lead to
    // /v1//responses.
    const address = config.baseUrl.replace(/\/+$/, '')
    super(config, {
      name: 'OpenAI',
      url: `${address}/responses`,
      modelsUrl: `${address}/models`,
      headers: () => bearer(config.apiKey),
    })
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): JsonRecord {
    const { refusals } = this.limits
    // The messages are repaired first, so the adaptation works on the repaired conversation. It
    // returns messages and tools together, and both must be taken from its result, not from the
    // arguments.
    const adapted = refusals.adapt(repairMessages(messages), options.tools ?? [], this.facts.callsTools)
    return {
      model: this.config.model,
      input: adapted.messages.flatMap((message) => this.items(message)),
      stream: true,
      store: false,
      include: ['reasoning.encrypted_content'],
      max_output_tokens: this.maxTokens(options),
      reasoning: options.withoutReasoning && { effort: 'none' },
      text: options.responseFormat && { format: options.responseFormat },
      ...(adapted.tools.length > 0 && {
        tools: adapted.tools.map(({ name, description, input_schema: parameters }) => ({
          type: 'function',
          name: this.toolNames.wireName(name),
          description,
          parameters,
          strict: false,
        })),
        tool_choice: options.tool_choice,
      }),
    }
  }

  /**
   * One message can become several items, which is why the caller flattens the lists. A tool's
   * result is tied to its call by call_id alone.
   */
  private items(message: LLMMessage): JsonRecord[] {
    const { role, tool_call_id: call_id, tool_calls: calls = [], thinking } = message
    if (role === 'tool') return [{ type: 'function_call_output', call_id, output: textOf(message) }]
    if (role !== 'assistant') return [{ role, content: inputContent(message) }]
    // Where thinking must not be returned, the parts are withheld and the message is built from
    // its text and calls.
    const isReturned = this.limits.refusals.returnedThinking() !== 'none'
    const wireCalls = calls.map((call) => ({
      type: 'function_call',
      call_id: call.id,
      name: this.toolNames.wireName(call.function.name),
      arguments: callArguments(call).text,
    }))
    // With parts, the answer keeps the order in which it was written, for example reasoning, text,
    // call.
    return answerInOrder({
      parts: isReturned ? thinking?.parts : undefined,
      text: textOf(message),
      calls: wireCalls,
      toBlock: (content) => ({ role, content }),
    })
  }

  /**
   * The progress lives in this closure, so each answer needs its own reader. It moves from waiting
   * to answering to ended, and never back.
   */
  protected override reader(answer: AnswerCollector): AnswerReader {
    let progress: Progress = 'waiting'
    return {
      read: (line) => {
        // Lines without the data: prefix, such as event names and blank lines, are no events, but
        // the current progress is still returned for them.
        const event = line.startsWith('data:') ? parseRecord(line.slice(5)) : undefined
        // The end is tested first, so an answer that completes without any content goes straight
        // from waiting to ended.
        if (event && this.readEvent(event, answer)) progress = 'ended'
        else if (progress === 'waiting' && answer.hasBegun) progress = 'answering'
        return progress
      },
    }
  }

  /** Returns whether the answer has ended. */
  private readEvent(
    { type, delta, output_index, item, ...event }: JsonRecord,
    answer: AnswerCollector,
  ): boolean {
    // The place connects the pieces of a call: the name arrives at place 2, then two argument
    // deltas at place 2 complete it. Events without an index give NaN here, which the text
    // branches don't use.
    const place = Number(output_index)
    switch (type) {
      case 'response.output_text.delta':
      case 'response.refusal.delta':
        answer.addText(delta)
        return false
      case 'response.reasoning_summary_text.delta':
        answer.addReasoning(delta)
        return false
      // The start of a call brings its id and name; its arguments follow as deltas.
      case 'response.output_item.added':
        if (isRecord(item) && item.type === 'function_call')
          answer.addCall({ place, id: String(item.call_id), name: String(item.name) })
        return false
      case 'response.function_call_arguments.delta':
        answer.addCall({ place, arguments: String(delta) })
        return false
      // Reasoning is taken when its item is done and is passed on unchanged, including the
      // encrypted content. Finished text and calls are skipped here, because their deltas have
      // already been added.
      case 'response.output_item.done':
        if (isRecord(item) && item.type === 'reasoning') answer.addSigned(item)
        return false
      case 'response.completed':
      case 'response.incomplete':
        // Without a response record, the answer still ends, with the reason stop and no usage.
        readEnd(isRecord(event.response) ? event.response : {}, answer)
        return true
      case 'response.failed':
      case 'error':
        // The failure comes as an event within the stream, so a status of 500 is given for it. An
        // event without a response record is reported by its own remaining fields.
        throw refusedAnswer(this.name, 500, JSON.stringify(isRecord(event.response) ? event.response : event))
    }
    return false
  }
}

/**
 * Plain strings pass unchanged. A block that isn't text is taken for an image, whose address is a
 * plain string here instead of an object.
 */
function inputContent(message: LLMMessage): string | object[] {
  const content = contentOf(message)
  if (typeof content === 'string') return content
  return content.map((block) =>
    block.type === 'text'
      ? { type: 'input_text', text: block.text }
      : { type: 'input_image', image_url: block.image_url.url, detail: 'auto' },
  )
}

/**
 * Reasons that aren't listed pass through under their own name, and an answer without
 * incomplete_details counts as stop.
 */
const finishReasons: Record<string, string> = { max_output_tokens: 'length' }

function readEnd(response: JsonRecord, answer: AnswerCollector): void {
  const { model, usage, incomplete_details: details } = response
  if (typeof model === 'string') answer.modelName = model
  const reason = isRecord(details) ? String(details.reason) : 'stop'
  answer.finishReason = finishReasons[reason] ?? reason
  // The model name and finish reason are set before this return, so they are kept when the usage
  // is missing.
  if (!isRecord(usage)) return
  const prompt = count(usage.input_tokens)
  const completion = count(usage.output_tokens)
  const { cached_tokens: cacheRead } = isRecord(usage.input_tokens_details) ? usage.input_tokens_details : {}
  const { reasoning_tokens: reasoning } = isRecord(usage.output_tokens_details)
    ? usage.output_tokens_details
    : {}
  // Cached and reasoning tokens are parts of the two counts and aren't added again: 10 read, 7 of
  // them cached, and 5 written make a total of 15.
  answer.usage = {
    prompt,
    completion,
    total: prompt + completion,
    lastPrompt: prompt,
    ...whenAboveZero({ cacheRead, reasoning }),
  }
}
