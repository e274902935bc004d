import { join } from 'node:path'
import { StoredList } from '../../base/files/storedList'
import type { Message } from './attachments'

/** What of a conversation goes to the model again with each question. */
const longestHistory = 60_000

interface Conversation {
  accountId: string
  turns: Message[]
}

/** The running conversation of each account: a question arrives alone, without what was said before. */
export class Conversations {
  private readonly stored: StoredList<Conversation>
  /** Pictures stay at hand for further questions, but only while the program runs. */
  private readonly withPictures = new Map<string, Message[]>()

  constructor(folder: string) {
    this.stored = new StoredList(join(folder, 'conversations.json'), isConversation)
  }

  async turnsOf(accountId: string): Promise<readonly Message[]> {
    const stored = (await this.stored.all()).find((conversation) => conversation.accountId === accountId)
    return this.withPictures.get(accountId) ?? stored?.turns ?? []
  }

  async add(accountId: string, ...messages: Message[]): Promise<void> {
    const turns = newest([...(await this.turnsOf(accountId)), ...messages])
    this.withPictures.set(accountId, turns)
    await this.stored.change((conversations) => [
      ...conversations.filter((conversation) => conversation.accountId !== accountId),
      { accountId, turns: turns.map((turn) => ({ ...turn, content: textOf(turn) })) },
    ])
  }

  async begin(accountId: string): Promise<void> {
    this.withPictures.delete(accountId)
    await this.stored.change((conversations) =>
      conversations.filter((conversation) => conversation.accountId !== accountId),
    )
  }
}

/** The last turns that fit, beginning with a question. */
function newest(turns: readonly Message[]): Message[] {
  let room = longestHistory
  const first = turns.findLastIndex((turn) => (room -= textOf(turn).length) < 0) + 1
  const kept = turns.slice(first)
  return kept.slice(kept.findIndex(({ role }) => role === 'user'))
}

function textOf({ content }: Message): string {
  if (typeof content === 'string') return content
  return (content ?? []).map((block) => (block.type === 'text' ? block.text : '[图片]')).join('\n')
}

function isConversation(value: unknown): value is Conversation {
  const conversation = value as Partial<Conversation> | null
  return typeof conversation?.accountId === 'string' && Array.isArray(conversation.turns)
}
