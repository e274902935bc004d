import { randomUUID } from 'node:crypto'
import { ThinkTagSplitter } from './ThinkTagSplitter'
import type { ChatOptions, ChatResult, ReportedUsage, ToolCall } from '../request/types'

interface CallInPieces {
  id: string
  name: string
  arguments: string
  /** What the service wants to see again beside this call. */
  extra?: unknown
}

/** What a service wants to see again beside a call of its own, by the call's id. */
export type EarlierCalls = Map<string, { reasoning?: string; extra?: unknown }>

/** Gathers a streamed answer and hands on its pieces as they come. */
export class Answer {
  usage: ReportedUsage | undefined
  modelName = ''
  finishReason = ''
  hasBegun = false
  /** Reasoning that the service wants to see again beside the calls of this answer. */
  reasoningToReturn: string | undefined
  private content = ''
  private reasoning = ''
  private readonly calls: CallInPieces[] = []
  private readonly atPlace = new Map<string | number, CallInPieces>()
  private readonly splitter = new ThinkTagSplitter(
    (piece) => {
      this.content += piece
      this.options.onStream?.(piece)
    },
    (piece) => this.addReasoning(piece),
  )

  constructor(private readonly options: ChatOptions) {}

  /** All that the model wrote. */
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

  /** `place` tells the calls of one answer apart; some services give the same one to all, with new ids. */
  addCall(place: string | number, piece: Partial<CallInPieces>): void {
    this.hasBegun = true
    let call = this.atPlace.get(place)
    if (!call || (piece.name && call.name && piece.id && piece.id !== call.id)) {
      call = { id: '', name: '', arguments: '' }
      this.atPlace.set(place, call)
      this.calls.push(call)
    }
    if (piece.name && !call.name) this.options.onToolCall?.(piece.name)
    call.id ||= piece.id ?? ''
    call.name ||= piece.name ?? ''
    call.arguments += piece.arguments ?? ''
    call.extra ??= piece.extra
  }

  /** `realName` turns the name on the wire into the tool's own; `earlier` gains the calls of this answer. */
  result(model: string, realName: (name: string) => string, earlier: EarlierCalls): ChatResult {
    this.splitter.flush()
    return {
      content: this.content,
      ...(this.reasoning ? { reasoningContent: this.reasoning } : {}),
      toolCalls: this.toolCalls(realName, earlier),
      ...(this.usage ? { tokenUsage: this.usage } : {}),
      modelName: this.modelName || model,
      finishReason: this.finishReason,
    }
  }

  private toolCalls(realName: (name: string) => string, earlier: EarlierCalls): ToolCall[] {
    return this.calls
      .filter((call) => call.name !== '')
      .map((call) => {
        // Results and steps are matched by id, and some services give none or one twice.
        const id = call.id && !earlier.has(call.id) ? call.id : `call_${randomUUID().slice(0, 13)}`
        earlier.set(id, { reasoning: this.reasoningToReturn, extra: call.extra })
        return { id, type: 'function', function: { name: realName(call.name), arguments: call.arguments } }
      })
  }
}
