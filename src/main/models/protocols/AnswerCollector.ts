import { randomUUID } from 'node:crypto'
import { type JsonRecord, parseRecord } from '../../../shared/record'
import { splitUnopenedThinking } from './splitUnopenedThinking'
import { ThinkTagSplitter } from './ThinkTagSplitter'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { AnswerPart, ChatOptions, ChatResult, Thinking, ToolCall, ToolCallPiece } from '../request/types'

interface CallInPieces extends ToolCallPiece {
  /** The number that the service gives this call, if any. */
  place: number | undefined
}

/** Collects a streamed answer, and passes on its pieces as they arrive. */
export class AnswerCollector {
  usage: TokenUsage | undefined
  modelName = ''
  finishReason = ''
  hasBegun = false
  hasToolsInText = false
  /** Fields with thinking that the service expects in the message when it is sent back. */
  readonly fields: JsonRecord = {}
  private content = ''
  private reasoning = ''
  private tagged = ''
  private readonly parts: AnswerPart[] = []
  private readonly calls: CallInPieces[] = []
  private readonly splitter = new ThinkTagSplitter(
    (piece) => {
      this.content += piece
      const part = this.parts.at(-1)
      if (part && 'text' in part) part.text += piece.length
      else this.parts.push({ text: piece.length })
      this.options.onStream?.(piece)
    },
    (piece) => {
      this.tagged += piece
      this.addReasoning(piece)
    },
  )

  constructor(
    private readonly options: ChatOptions,
    /** Returns the name of a tool for the name that was sent to the service. */
    private readonly realName: (wireName: string) => string,
  ) {}

  /** Everything that the model has written. */
  get written(): string {
    const calls = this.calls.map((call) => call.name + call.arguments)
    return [this.reasoning, this.content, ...calls].join('\n')
  }

  /** Whether a call has arrived in part. The rest follows soon, unless the connection is lost. */
  get isMidCall(): boolean {
    const { arguments: text = '' } = this.calls.at(-1) ?? {}
    return text !== '' && !text.endsWith('}')
  }

  addText(piece: unknown): void {
    if (typeof piece !== 'string' || piece === '') return
    this.hasBegun = true
    this.splitter.add(piece)
  }

  addReasoning(piece: unknown): void {
    if (typeof piece !== 'string' || piece === '') return
    this.hasBegun = true
    this.reasoning += piece
    this.options.onThinking?.(piece)
  }

  /** Adds thinking that the service has signed. It may still grow while the answer is streamed. */
  addSigned(signed: JsonRecord): void {
    this.parts.push({ signed })
  }

  /** Adds a piece of a tool call. `place` is the number that the service gives the call within this answer. */
  addCall(piece: Partial<Omit<ToolCallPiece, 'index'>> & { place?: number }): void {
    if (!piece.name && !piece.arguments && !piece.id) return
    this.hasBegun = true
    const call = this.findCall(piece) ?? this.beginCall(piece.place)
    const isNamedNow = Boolean(piece.name && !call.name)
    if (isNamedNow) call.name = this.realName(piece.name ?? '')
    call.id ||= piece.id ?? ''
    call.arguments += piece.arguments ?? ''
    call.extra ??= piece.extra
    if (isNamedNow) this.options.onToolCall?.(call.name)
    this.options.onToolCallPiece?.({
      index: call.index,
      id: call.id,
      name: isNamedNow ? call.name : '',
      arguments: piece.arguments ?? '',
      extra: piece.extra,
    })
  }

  /**
   * Finds the call that a piece continues. Some services give all calls the same number, or none, and some give no
   * ids.
   */
  private findCall({ place, id, name }: Parameters<AnswerCollector['addCall']>[0]): CallInPieces | undefined {
    const here = this.calls.filter((call) => place === undefined || call.place === place)
    const same = id ? here.find((call) => call.id === id) : undefined
    const last = here.at(-1)
    if (same || !last || !name || !last.name) return same ?? last
    const isOther = (id && last.id) || this.realName(name) !== last.name || parseRecord(last.arguments)
    return isOther ? undefined : last
  }

  private beginCall(place: number | undefined): CallInPieces {
    const call = { index: this.calls.length, place, id: '', name: '', arguments: '' }
    this.calls.push(call)
    this.parts.push({ call: true })
    return call
  }

  /** `usedIds` are the ids of earlier calls. Ids must be unique, but some services omit or repeat them. */
  result(model: string, usedIds: Set<string>): ChatResult {
    this.splitter.flush()
    const { thinking: unopened, text } = splitUnopenedThinking(this.content)
    this.content = text
    this.reasoning += unopened
    this.tagged += unopened
    const thinking = this.thinking()
    return {
      content: this.content,
      ...(this.reasoning ? { reasoningContent: this.reasoning } : {}),
      ...(thinking && { thinking }),
      toolCalls: this.calls.map((call) => this.toolCall(call, usedIds)),
      ...(this.usage ? { tokenUsage: this.usage } : {}),
      modelName: this.modelName || model,
      finishReason: this.finishReason,
      ...(this.hasToolsInText && { hasToolsInText: true }),
    }
  }

  private thinking(): Thinking | undefined {
    const { fields, tagged, parts } = this
    if (parts.some((part) => 'signed' in part)) return { parts }
    const { reasoning_details } = fields // contains the other fields
    if (Object.keys(fields).length > 0) return { fields: reasoning_details ? { reasoning_details } : fields }
    return tagged ? { tagged } : undefined
  }

  private toolCall({ id: given, name, arguments: text, extra }: CallInPieces, usedIds: Set<string>) {
    const id = given && !usedIds.has(given) ? given : `call_${randomUUID().slice(0, 13)}`
    usedIds.add(id)
    const call: ToolCall = { id, type: 'function', function: { name, arguments: text } }
    if (extra !== undefined) call.extra = extra
    return call
  }
}
