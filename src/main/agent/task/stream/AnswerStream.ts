import type { ChatOptions } from '../../../models/request/types'
import { CallFilter } from '../../answers/CallFilter'
import type { StreamingManager } from './StreamingManager'

/** Under which the page knows the texts. */
export interface StreamGroups {
  answer: string
  thinking: string
}

const countEveryMs = 500

/** A model's answer on its way to the page: its texts, and what the model is doing meanwhile. */
export class AnswerStream {
  /** What the page shows of the answer itself. */
  shown = ''
  private readonly open = new Set<string>()
  private phase = ''
  private readonly filter: CallFilter | undefined
  private call = { label: '', length: 0, toldAt: 0 }

  constructor(
    private readonly stream: StreamingManager,
    private readonly groups: StreamGroups,
    /** Names a tool for the user. Absent where no tools are offered: there, all text is the answer. */
    private readonly labelOf?: (name: string) => string,
  ) {
    this.filter = labelOf && new CallFilter()
    this.tell('🧠 正在等待模型响应…')
  }

  /** What the model's client is to tell. */
  get options(): ChatOptions {
    const { answer, thinking } = this.groups
    return {
      stream: true,
      onStream: (piece) => {
        this.send(this.filter?.add(piece) ?? piece, answer)
        if (this.filter?.isInCall) this.countWrittenCall(piece.length)
        else this.tell('✍️ 正在回答…')
      },
      onThinking: (piece) => {
        this.tell('💭 正在思考…')
        this.send(piece, thinking)
      },
      onRetryWait: this.stream.emitRetryWait,
      onToolCall: (name) => this.beginCall(this.labelOf?.(name) ?? name),
      onToolCallPiece: ({ arguments: { length } }) => this.countCall(length),
    }
  }

  /** Shows what still waits of the answer: of one that is whole, all but the calls that it ends with. */
  end(answer = ''): void {
    this.send(this.filter?.end(answer.length) ?? '', this.groups.answer)
    for (const group of this.open) this.stream.emitStreamEnd(group)
    this.open.clear()
  }

  private send(piece: string, group: string): void {
    if (!piece) return
    this.open.add(group)
    if (group === this.groups.answer) this.shown += piece
    this.stream.emitStream(piece, group, true)
  }

  private beginCall(label: string): void {
    this.call = { label, length: 0, toldAt: Date.now() }
    this.tell(`✍️ 正在准备${label}…`)
  }

  /** One that the model writes into its answer shows as little as any other. */
  private countWrittenCall(length: number): void {
    if (!this.call.label) this.beginCall('操作')
    this.countCall(length)
  }

  /** A long file takes minutes, and nothing else shows that it grows. */
  private countCall(length: number): void {
    const { call } = this
    call.length += length
    if (Date.now() - call.toldAt < countEveryMs) return
    call.toldAt = Date.now()
    this.tell(`✍️ 正在准备${call.label}…（已写 ${call.length} 字）`)
  }

  private tell(phase: string): void {
    if (phase === this.phase) return
    this.phase = phase
    this.stream.emitStatus('thinking', phase)
  }
}
