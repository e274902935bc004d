import type { ChatOptions } from '../../../models/request/types'
import { CallFilter } from '../../answers/CallFilter'
import { MarkFilter } from '../../answers/MarkFilter'
import {
  flushFabricatedScaffoldStream,
  initialScaffoldStripStreamState,
  stripFabricatedScaffoldStream,
} from '../../answers/scaffold'
import type { StreamingManager } from './StreamingManager'

interface OfferedTools {
  /** Names a tool for the user. */
  labelOf(name: string): string
  /** Whether a model that writes this name can mean one of them. */
  has(name: string): boolean
}

/** Under which the page knows the texts. */
export interface StreamGroups {
  answer: string
  thinking: string
}

const countEveryMs = 500

/** A model's answer on its way to the page: its texts, and what the model is doing meanwhile. */
export class AnswerStream {
  private readonly open = new Set<string>()
  private phase = ''
  private readonly filter: CallFilter | undefined
  private readonly marks = new MarkFilter()
  private scaffold = initialScaffoldStripStreamState()
  private call = { label: '', length: 0, toldAt: 0 }

  constructor(
    private readonly stream: StreamingManager,
    private readonly groups: StreamGroups,
    /** Where there are none, whatever looks like a call is part of the answer. */
    private readonly tools?: OfferedTools,
  ) {
    this.filter = tools && new CallFilter((name) => tools.has(name))
    this.tell('🧠 正在等待模型响应…')
  }

  /** What the model's client is to tell. */
  get options(): ChatOptions {
    const { answer, thinking } = this.groups
    return {
      stream: true,
      onStream: (piece) => {
        this.send(this.filter ? this.marks.add(this.withoutScaffold(this.filter.add(piece))) : piece, answer)
        if (this.filter?.isInCall) this.countWrittenCall(piece.length)
        else this.tell('✍️ 正在回答…')
      },
      onThinking: (piece) => {
        this.tell('💭 正在思考…')
        this.send(piece, thinking)
      },
      onRetryWait: this.stream.emitRetryWait,
      onToolCall: (name) => this.beginCall(this.labelOf(name)),
      onToolCallPiece: ({ arguments: { length } }) => this.countCall(length),
    }
  }

  end(): void {
    const last = this.withoutScaffold(this.filter?.end() ?? '')
    const held = flushFabricatedScaffoldStream(this.scaffold).content
    this.send(this.marks.add(last + held) + this.marks.end(), this.groups.answer)
    for (const group of this.open) this.stream.emitStreamEnd(group)
  }

  /** What the model invents around its answer is not for the user either. */
  private withoutScaffold(text: string): string {
    const { content, state } = stripFabricatedScaffoldStream(text, this.scaffold)
    this.scaffold = state
    return content
  }

  private send(piece: string, group: string): void {
    if (!piece) return
    this.open.add(group)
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

  private labelOf(name: string): string {
    return this.tools?.labelOf(name) ?? name
  }

  private tell(phase: string): void {
    if (phase === this.phase) return
    this.phase = phase
    this.stream.emitStatus('thinking', phase)
  }
}
