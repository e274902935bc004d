import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import type { AnswerCollector } from './AnswerCollector'
import { refusedAnswer } from '../request/ModelError'
import type { Progress } from '../request/streamRequest'
import type { AnswerReader } from './ModelClient'
import { usageFromChunk } from '../request/usage'

/** Reads a chat-completions answer: server-sent events, or a single object from services that don't stream. */
export class ChunkReader implements AnswerReader {
  private progress: Progress = 'waiting'

  constructor(
    private readonly service: string,
    private readonly answer: AnswerCollector,
  ) {}

  read(line: string): Progress {
    const text = line.startsWith('data:') ? line.slice(5).trim() : line
    if (text === '[DONE]') return this.progress === 'waiting' ? 'waiting' : 'ended'
    const chunk = text.startsWith('{') ? parseRecord(text) : undefined
    if (chunk) this.readChunk(chunk)
    if (this.progress === 'waiting' && this.answer.hasBegun) this.progress = 'answering'
    return this.progress
  }

  private readChunk(chunk: JsonRecord): void {
    if (chunk.error) throw this.failed(chunk.error)
    this.answer.usage = usageFromChunk(chunk) ?? this.answer.usage
    if (typeof chunk.model === 'string') this.answer.modelName = chunk.model
    if (chunk.tools_in_text === true) this.answer.hasToolsInText = true
    const choice: unknown = Array.isArray(chunk.choices) ? chunk.choices[0] : undefined
    if (!isRecord(choice)) return
    if (isRecord(choice.delta)) this.readDelta(choice.delta)
    else if (isRecord(choice.message)) this.readMessage(choice.message)
    if (typeof choice.finish_reason !== 'string' || !choice.finish_reason) return
    this.answer.finishReason = choice.finish_reason
    this.progress = 'finished'
  }

  /** Reads an answer that wasn't streamed. Its calls are complete, and numbered by their position in the list. */
  private readMessage(message: JsonRecord): void {
    const calls = Array.isArray(message.tool_calls) ? message.tool_calls : []
    this.readDelta({
      ...message,
      tool_calls: calls.map((call, index) => (isRecord(call) ? { index, ...call } : call)),
    })
  }

  private readDelta(delta: JsonRecord): void {
    this.keepThinking(delta)
    this.answer.addReasoning(delta.reasoning_content ?? delta.reasoning ?? delta.thinking)
    this.readContent(delta.content)
    this.answer.addText(delta.refusal)
    for (const call of Array.isArray(delta.tool_calls) ? delta.tool_calls : []) this.readCall(call)
    this.readCall(delta.function_call) // older servers support only one call
  }

  /** Keeps the fields with thinking, which belong to the message when it is sent back. */
  private keepThinking(delta: JsonRecord): void {
    const { fields } = this.answer
    const name = typeof delta.reasoning_content === 'string' ? 'reasoning_content' : 'reasoning'
    const piece = delta[name]
    if (typeof piece === 'string') fields[name] = `${String(fields[name] ?? '')}${piece}`
    if (!Array.isArray(delta.reasoning_details)) return
    const details = (fields.reasoning_details ??= []) as JsonRecord[]
    for (const detail of delta.reasoning_details.filter(isRecord)) addDetail(details, detail)
  }

  /** Reads a text, or a list of blocks with texts and reasoning. */
  private readContent(content: unknown): void {
    if (!Array.isArray(content)) return this.answer.addText(content)
    for (const block of content.filter(isRecord)) {
      const { thinking } = block
      for (const thought of Array.isArray(thinking) ? thinking.filter(isRecord) : [{ text: thinking }])
        this.answer.addReasoning(thought.text)
      this.answer.addText(block.text ?? block.refusal)
    }
  }

  private readCall(call: unknown): void {
    if (!isRecord(call)) return
    const { name, arguments: args } = isRecord(call.function) ? call.function : call
    this.answer.addCall({
      place: typeof call.index === 'number' ? call.index : undefined,
      id: typeof call.id === 'string' ? call.id : '',
      name: typeof name === 'string' ? name : '',
      arguments: typeof args === 'string' ? args : args ? JSON.stringify(args) : '',
      extra: call.extra_content,
    })
  }

  /** Returns the error for a failure that a service reports inside the stream. */
  private failed(error: unknown): Error {
    const code = isRecord(error) ? Number(error.code ?? error.status) : NaN
    const status = code >= 400 && code < 600 ? code : 500
    return refusedAnswer(this.service, status, JSON.stringify({ error }))
  }
}

/** Adds a piece of a list that is streamed: pieces with the same index belong together. */
function addDetail(details: JsonRecord[], piece: JsonRecord): void {
  const last = details.at(-1)
  if (!last || piece.index === undefined || last.index !== piece.index || last.type !== piece.type)
    return void details.push({ ...piece })
  for (const [name, value] of Object.entries(piece)) {
    const before = last[name]
    const grows = (name === 'text' || name === 'summary') && typeof before === 'string'
    if (value !== null) last[name] = grows ? before + String(value) : value
  }
}
