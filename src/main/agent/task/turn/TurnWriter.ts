import { entryAt } from '../../../base/files/fileEntry'
import type { LLMMessage } from '../../../models/request/types'
import type { ConversationRecord } from './ConversationRecord'
import type { FileTimes, TurnEnd, TurnFiles } from './TurnFiles'

/**
 * Stores the messages of one turn while it runs. `save` gets the whole conversation each time, but writes only new
 * messages.
 */
export class TurnWriter {
  /**
   * The number of messages at the beginning of the conversation that aren't part of this turn, or that its summary has
   * replaced.
   */
  private earlier = 0
  private covers: string[] = []
  /** The stored messages after those. */
  private written: LLMMessage[] = []
  /** The number of this turn's messages that summaries have replaced. */
  private compacted = 0
  /** The whole conversation as last saved; undefined until a model is asked in this turn. */
  conversation?: LLMMessage[]

  readonly record: ConversationRecord

  constructor(
    private readonly files: TurnFiles,
    private readonly conversationId: string,
    private readonly taskId: string,
  ) {
    this.record = files.recordFor(conversationId, taskId)
  }

  /** The files that the model already knew before this turn, and those that were shown along with others since. */
  knownFiles: string[] = []

  /**
   * Starts the turn. `covers` are the ids of the earlier messages of the conversation, from which the first `earlier`
   * messages were built.
   */
  begin(earlier: number, covers: string[], beganAt: number): void {
    Object.assign(this, { earlier, covers })
    this.append({ beganAt })
  }

  save(conversation: LLMMessage[]): void {
    this.conversation = conversation
    const own = conversation.slice(this.earlier)
    const firstNew = this.written.findIndex((message, at) => message !== own[at])
    const kept = firstNew < 0 ? this.written.length : firstNew
    const isShorter = kept < this.written.length
    const added = own.slice(kept)
    const changed = added.flatMap((message) => message.changed ?? [])
    const newLines = [
      ...added.map((message) => ({ message })),
      // If the program is killed, the next turn recognizes by these times which changes aren't its own.
      ...(changed.length > 0 ? [{ files: timesOf(changed) }] : []),
    ]
    this.written = own
    if (isShorter || newLines.length > 0)
      this.append(...(isShorter ? [{ keep: this.compacted + kept }] : []), ...newLines)
  }

  /** Stores an incomplete answer, because the user has seen it and may refer to it. */
  saveIncompleteAnswer(conversation: LLMMessage[], content: string): void {
    if (content.trim()) this.save([...conversation, { role: 'assistant', content, isBrokenOff: true }])
  }

  /**
   * Stores the summary that replaces the conversation. Its first message, the system prompt, is left out, because every
   * turn builds its own.
   */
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

const timesOf = (paths: string[]): FileTimes =>
  Object.fromEntries(paths.map((path) => [path, entryAt(path)?.mtimeMs ?? null]))
