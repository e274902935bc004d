import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import type { Answer } from './Answer'
import { refusedAnswer } from '../request/ModelError'
import type { Progress } from '../request/streamRequest'
import type { AnswerReader } from './ModelClient'
import { usageFromChunk } from '../request/usage'

/** Reads a chat-completions answer: server-sent events, or one object from services that do not stream. */
export class ChunkReader implements AnswerReader {
  private progress: Progress = 'waiting'

  constructor(
    private readonly service: string,
    private readonly answer: Answer,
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
    const choice: unknown = Array.isArray(chunk.choices) ? chunk.choices[0] : undefined
    if (!isRecord(choice)) return
    const delta = choice.delta ?? choice.message
    if (isRecord(delta)) this.readDelta(delta)
    if (typeof choice.finish_reason !== 'string' || !choice.finish_reason) return
    this.answer.finishReason = choice.finish_reason
    this.progress = 'finished'
  }

  private readDelta(delta: JsonRecord): void {
    if (typeof delta.reasoning_content === 'string')
      this.answer.reasoningToReturn = (this.answer.reasoningToReturn ?? '') + delta.reasoning_content
    this.answer.addReasoning(delta.reasoning_content ?? delta.reasoning ?? delta.thinking)
    this.answer.addText(delta.content)
    if (!Array.isArray(delta.tool_calls)) return
    for (const [at, call] of delta.tool_calls.entries()) this.readCall(call, at)
  }

  private readCall(call: unknown, at: number): void {
    if (!isRecord(call) || !isRecord(call.function)) return
    const { name, arguments: args } = call.function
    this.answer.addCall(typeof call.index === 'number' ? call.index : at, {
      id: typeof call.id === 'string' ? call.id : '',
      name: typeof name === 'string' ? name : '',
      arguments: typeof args === 'string' ? args : args ? JSON.stringify(args) : '',
      extra: call.extra_content,
    })
  }

  /** Some services begin to answer, and then report a failure inside the stream. */
  private failed(error: unknown): Error {
    const code = isRecord(error) ? Number(error.code ?? error.status) : NaN
    const status = code >= 400 && code < 600 ? code : 500
    return refusedAnswer(this.service, status, typeof error === 'string' ? error : JSON.stringify(error))
  }
}
