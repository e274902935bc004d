import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import type { Answer } from './Answer'
import { refusedAnswer } from '../request/ModelError'
import type { Progress } from '../request/streamRequest'
import { callArguments } from '../request/callArguments'
import { imagesOf, textOf } from '../request/messageContent'
import { repairMessages } from '../request/repairMessages'
import { type AnswerReader, ModelClient } from './ModelClient'
import type { ChatOptions, LLMMessage, OfferedTool, ProviderConfig } from '../request/types'
import { count, countTokens } from '../request/usage'

export class OllamaProvider extends ModelClient {
  private contextLength = 8192

  constructor(config: ProviderConfig) {
    super(config, {
      name: 'Ollama',
      url: `${config.baseUrl.replace(/\/+$|\/v1\/*$/, '')}/api/chat`,
      headers: () => ({}),
    })
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): JsonRecord {
    const { messages: repaired, tools } = this.refusals.adapt(repairMessages(messages), options.tools ?? [])
    const names = new Map<string | undefined, string>()
    for (const call of repaired.flatMap((message) => message.tool_calls ?? []))
      names.set(call.id, this.toolNames.wireName(call.function.name))
    return {
      model: this.config.model,
      messages: repaired.map((message) => this.wireMessage(message, names)),
      stream: true,
      format: options.responseFormat ? 'json' : undefined,
      think: options.enableDeepThink === false ? false : undefined,
      options: { temperature: options.temperature, num_ctx: this.contextFor(repaired, tools) },
      tools: tools.length > 0 ? tools.map((tool) => this.wireTool(tool)) : undefined,
    }
  }

  /** The server cuts off, without a word, what its small default length does not hold; each new length loads the model anew. */
  private contextFor(messages: LLMMessage[], tools: OfferedTool[]): number {
    const asked = messages.reduce((sum, message) => sum + countTokens(textOf(message)), 0)
    const needed = asked + countTokens(JSON.stringify(tools)) + 4096
    while (this.contextLength < needed) this.contextLength *= 2
    return this.contextLength
  }

  private wireTool({ name, description, input_schema: parameters }: OfferedTool): object {
    return { type: 'function', function: { name: this.toolNames.wireName(name), description, parameters } }
  }

  private wireMessage(message: LLMMessage, names: Map<string | undefined, string>): object {
    const images = imagesOf(message).map((image) => image.base64)
    const calls = (message.tool_calls ?? []).map((call) => ({
      function: { name: names.get(call.id), arguments: callArguments(call).fields },
    }))
    return {
      role: message.role,
      content: textOf(message),
      ...(images.length > 0 ? { images } : {}),
      ...(calls.length > 0 ? { tool_calls: calls } : {}),
      ...(message.role === 'tool' ? { tool_name: names.get(message.tool_call_id) } : {}),
    }
  }

  protected override reader(answer: Answer): AnswerReader {
    let calls = 0
    return {
      read: (line): Progress => {
        const piece = parseRecord(line) ?? {}
        if (piece.error) throw refusedAnswer(this.name, 500, String(piece.error))
        const message = isRecord(piece.message) ? piece.message : {}
        answer.addReasoning(message.thinking)
        answer.addText(message.content)
        for (const call of Array.isArray(message.tool_calls) ? message.tool_calls : [])
          if (isRecord(call) && isRecord(call.function))
            answer.addCall(calls++, {
              name: String(call.function.name),
              arguments: JSON.stringify(call.function.arguments ?? {}),
            })
        if (piece.done === true) return readEnd(answer, piece)
        return answer.hasBegun ? 'answering' : 'waiting'
      },
    }
  }
}

function readEnd(answer: Answer, end: JsonRecord): Progress {
  const prompt = count(end.prompt_eval_count)
  const completion = count(end.eval_count)
  if (prompt + completion > 0)
    answer.usage = { prompt, completion, total: prompt + completion, lastPrompt: prompt }
  answer.finishReason = end.done_reason === 'length' ? 'length' : 'stop'
  return 'ended'
}
