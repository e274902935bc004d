import { randomUUID } from 'node:crypto'
import { parseRecord } from '../../../shared/record'
import { splitUnopenedThinking } from './splitUnopenedThinking'
import { ThinkTagSplitter } from './ThinkTagSplitter'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { ChatOptions, ChatResult, ToolCall, ToolCallPiece } from '../request/types'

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
  /** Reasoning that the service expects to receive again together with the calls of this answer. */
  reasoningToReturn: string | undefined
  private content = ''
  private reasoning = ''
  private readonly calls: CallInPieces[] = []
  private readonly splitter = new ThinkTagSplitter(
    (piece) => {
      this.content += piece
      this.options.onStream?.(piece)
    },
    (piece) => this.addReasoning(piece),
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
    return call
  }

  /** `usedIds` are the ids of earlier calls. Ids must be unique, but some services omit or repeat them. */
  result(model: string, usedIds: Set<string>): ChatResult {
    this.splitter.flush()
    const { thinking: unopened, text } = splitUnopenedThinking(this.content)
    this.content = text
    this.reasoning += unopened
    return {
      content: this.content,
      ...(this.reasoning ? { reasoningContent: this.reasoning } : {}),
      toolCalls: this.calls.map((call) => this.toolCall(call, usedIds)),
      ...(this.usage ? { tokenUsage: this.usage } : {}),
      modelName: this.modelName || model,
      finishReason: this.finishReason,
      ...(this.hasToolsInText && { hasToolsInText: true }),
    }
  }

  private toolCall({ id: given, index, name, arguments: text, extra }: CallInPieces, usedIds: Set<string>) {
    const id = given && !usedIds.has(given) ? given : `call_${randomUUID().slice(0, 13)}`
    usedIds.add(id)
    const call: ToolCall = { id, type: 'function', function: { name, arguments: text } }
    if (index === 0 && this.reasoningToReturn !== undefined) call.reasoning = this.reasoningToReturn
    if (extra !== undefined) call.extra = extra
    return call
  }
}
