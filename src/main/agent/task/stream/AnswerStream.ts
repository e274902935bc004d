import type { ChatOptions } from '../../../models/request/types'
import { CallFilter } from '../../answers/CallFilter'
import type { StreamingManager } from './StreamingManager'

/** The ids under which the page groups the streamed texts. */
export interface StreamGroups {
  answer: string
  thinking: string
}

const countEveryMs = 500

/** Streams a model's answer to the page, along with a status such as "thinking". */
export class AnswerStream {
  /** The part of the answer that the page shows so far. */
  shown = ''
  private readonly open = new Set<string>()
  private phase = ''
  private readonly filter: CallFilter | undefined
  private call = { label: '', length: 0, shownAt: 0 }

  constructor(
    private readonly stream: StreamingManager,
    private readonly groups: StreamGroups,
    /** Returns a tool's name for the user. Undefined if no tools are offered: then all text is part of the answer. */
    private readonly labelOf?: (name: string) => string,
  ) {
    this.filter = labelOf && new CallFilter()
    this.showStatus('🧠 正在等待模型响应…')
  }

  /** Whether the model has begun to write a tool call. */
  get hasCall(): boolean {
    return this.call.label !== ''
  }

  /** The callbacks for the model client. */
  get options(): ChatOptions {
    const { answer, thinking } = this.groups
    return {
      onStream: (piece) => {
        this.send(this.filter?.add(piece) ?? piece, answer)
        if (this.filter?.isInCall) this.countWrittenCall(piece.length)
        else this.showStatus('✍️ 正在回答…')
      },
      onThinking: (piece) => {
        this.showStatus('💭 正在思考…')
        this.send(piece, thinking)
      },
      onRetryWait: this.stream.emitRetryWait,
      onToolCall: (name) => this.beginCall(this.labelOf?.(name) ?? name),
      onToolCallPiece: ({ arguments: { length } }) => this.countCall(length),
    }
  }

  /**
   * Ends the stream and shows the text that was held back. `answer` is the complete answer without its calls. It replaces
   * the shown text if that has turned out to be thinking.
   */
  end(answer = ''): void {
    const isOther = answer !== '' && !answer.startsWith(this.shown.trimEnd())
    if (!isOther) this.send(this.filter?.end(answer.length) ?? '', this.groups.answer)
    for (const group of this.open)
      this.stream.emitStreamEnd(group, isOther && group === this.groups.answer ? answer : '')
    this.open.clear()
  }

  private send(piece: string, group: string): void {
    if (!piece) return
    this.open.add(group)
    if (group === this.groups.answer) this.shown += piece
    this.stream.emitStream(piece, group, true)
  }

  private beginCall(label: string): void {
    this.call = { label, length: 0, shownAt: Date.now() }
    this.showStatus(`✍️ 正在准备${label}…`)
  }

  /** Shows the progress of a call that the model writes as text. */
  private countWrittenCall(length: number): void {
    if (!this.call.label) this.beginCall('操作')
    this.countCall(length)
  }

  /** Shows the growing length of a call, because a long file can take minutes. */
  private countCall(length: number): void {
    const { call } = this
    call.length += length
    if (Date.now() - call.shownAt < countEveryMs) return
    call.shownAt = Date.now()
    this.showStatus(`✍️ 正在准备${call.label}…（已写 ${call.length} 字）`)
  }

  private showStatus(phase: string): void {
    if (phase === this.phase) return
    this.phase = phase
    this.stream.emitStatus('thinking', phase)
  }
}
