import type { LLMMessage } from '../../../models/request/types'
import type { TurnEnd, TurnFiles } from './TurnFiles'

/** Stores one turn as it goes on. It is given the whole conversation each time, and writes what is new. */
export class TurnWriter {
  /** So many messages at the beginning of the conversation are not the turn's own, or went into its compaction. */
  private earlier = 0
  private covers: string[] = []
  /** Those after them that are stored. */
  private written: LLMMessage[] = []
  /** The turn's own messages that went into its compaction. */
  private compacted = 0

  constructor(
    private readonly files: TurnFiles,
    private readonly conversationId: string,
    private readonly taskId: string,
  ) {}

  /** The files that the model knew before. */
  knownFiles: string[] = []

  /** `covers` are the ids of the conversation's messages until now, from which the first `earlier` ones were made. */
  begin(earlier: number, covers: string[]): void {
    Object.assign(this, { earlier, covers })
  }

  save(conversation: LLMMessage[]): void {
    const own = conversation.slice(this.earlier)
    const changed = this.written.findIndex((message, at) => message !== own[at])
    const kept = changed < 0 ? this.written.length : changed
    const isShorter = kept < this.written.length
    const news = own.slice(kept).map((message) => ({ message }))
    this.written = own
    if (isShorter || news.length > 0)
      this.append(...(isShorter ? [{ keep: this.compacted + kept }] : []), ...news)
  }

  /** The user has read the beginning of an answer that was never finished, and may speak of it. */
  saveBrokenOff(conversation: LLMMessage[], content: string): void {
    if (content.trim()) this.save([...conversation, { role: 'assistant', content, isBrokenOff: true }])
  }

  /** Notes the shorter form that the conversation has from now on. Its first message, the rules, is every turn's. */
  compact(shorter: LLMMessage[]): void {
    const { covers } = this
    this.compacted += this.written.length
    this.written = []
    this.earlier = shorter.length
    this.append({ compaction: { covers, ownMessages: this.compacted, messages: shorter.slice(1) } })
  }

  end(left: TurnEnd): void {
    this.append(left)
  }

  private append(...lines: Parameters<TurnFiles['append']>[2]): void {
    this.files.append(this.conversationId, this.taskId, lines)
  }
}
