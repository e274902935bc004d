import { join } from 'node:path'
import {
  isDropped,
  taskIdOf,
  toConversationSummary,
  withChange,
  type ChatMessage,
  type Conversation,
  type ConversationChange,
  type ConversationPart,
  type ConversationSummary,
} from '../../../shared/conversation'
import type { ConversationsApi } from '../../../shared/hostApi/conversations'
import type { StoredRecord } from '../../../shared/hostApi/database'
import { isRecord } from '../../../shared/record'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { RecordFolder } from '../records/recordFiles'
import type { RecordStore } from '../records/recordStore'
import { withRemote } from './withRemote'

/** The conversation is in its own field, because the record's times are those of the store. */
type ConversationRecord = StoredRecord & { userId: string; conversation: Conversation }

/** Keeps data of conversations elsewhere, and is informed about changes. */
interface ConversationListener {
  onStored(conversation: Conversation): void
  /** Resolves once all data of the conversation has been removed there and its tasks have ended. */
  onDeleted(id: string, taskIds: string[]): Promise<unknown>
  /** Removes the data of tasks whose messages have been deleted from a conversation. */
  onTasksDeleted(id: string, taskIds: string[]): Promise<unknown>
}

/** The data about a user's conversations that is available without opening a record. */
interface Index {
  summaries: Map<string, ConversationSummary>
  /** The ids of deleted conversations. They are kept, because a browser that still has one would store it again. */
  deleted: Set<string>
}

/**
 * Stores the conversations of every user, each in its own record. A deletion first stores the id, then removes
 * related data, and finally the record. If it is interrupted, the next start continues it.
 */
export class ConversationRecords {
  private readonly records
  private readonly files
  private readonly summaryFile
  /** Ensures that a record and its entry in the index change together. */
  private readonly queue = new KeyedQueue()
  private readonly deletions
  private readonly indexes: Promise<Map<string, Index>>
  private resolveListener: (listener: ConversationListener) => void = () => {}
  private readonly listener = new Promise<ConversationListener>((resolve) => (this.resolveListener = resolve))

  constructor(private readonly store: RecordStore) {
    this.records = store.collection('conversations')
    this.files = new RecordFolder(join(store.folder, 'conversations'))
    this.summaryFile = join(store.folder, 'conversations-in-short.json')
    this.deletions = store.collection('deleted_conversations')
    this.indexes = this.readIndexes()
    this.indexes.catch(() => {}) // reported to the callers that await it
  }

  /** Called once with the listener. Deletions wait for it, including those that an earlier run has started. */
  async setListener(listener: ConversationListener): Promise<void> {
    this.resolveListener(listener)
    for (const [userId, { summaries, deleted }] of await this.indexes) {
      const left = [...deleted].filter((id) => summaries.has(id))
      await this.cleanUp(userId, left)
    }
  }

  async list(userId: string): ReturnType<ConversationsApi['list']> {
    const { summaries, deleted } = await this.indexOf(userId)
    const conversations = [...summaries.values()].filter(({ id }) => !deleted.has(id))
    return { conversations, deleted: [...deleted] }
  }

  async read(userId: string, id: string): Promise<Conversation | null> {
    const { deleted } = await this.indexOf(userId)
    return (!deleted.has(id) && (await this.stored(userId, id))) || null
  }

  async readPart(userId: string, id: string, from: number, to = Infinity): Promise<ConversationPart | null> {
    const { summaries, deleted } = await this.indexOf(userId)
    return this.queue.run(recordId(userId, id), async () => {
      const { messageCount } = summaries.get(id) ?? {}
      if (messageCount === undefined || deleted.has(id)) return null
      const earlier = from < 0 ? Math.max(0, messageCount + from) : from
      const isEnough = (record: StoredRecord) =>
        (conversationIn(record)?.messages.length ?? 0) >= messageCount - earlier
      const found = conversationIn(await this.files.findEnd(recordId(userId, id), 'messages', isEnough))
      if (!found) return null
      const unread = messageCount - found.messages.length
      return { ...found, earlier, messages: found.messages.slice(earlier - unread, to - unread) }
    })
  }

  async change(userId: string, change: ConversationChange): ReturnType<ConversationsApi['change']> {
    const conversation = await this.update(userId, change.id, (stored) => withChange(stored, change))
    if (conversation) return 'stored'
    return (await this.indexOf(userId)).deleted.has(change.id) ? 'deleted' : 'incomplete'
  }

  /**
   * Imports conversations from the cloud service. The service stores them for the installation, not for a user, and
   * isn't informed of deletions. So conversations that other users have or had here are skipped.
   */
  async takeOver(userId: string, remote: Conversation[]): ReturnType<ConversationsApi['takeOver']> {
    const others = [...(await this.indexes)].filter(([id]) => id !== userId).map(([, index]) => index)
    const own = remote.filter(({ id }) =>
      others.every(({ summaries, deleted }) => !summaries.has(id) && !deleted.has(id)),
    )
    const taken = own.map((each) => this.update(userId, each.id, (stored) => withRemote(stored, each)))
    return (await Promise.all(taken)).flatMap((conversation) =>
      conversation ? [toConversationSummary(conversation)] : [],
    )
  }

  async delete(userId: string, ids: string[]): Promise<void> {
    const { deleted } = await this.indexOf(userId)
    for (const id of ids) deleted.add(id)
    try {
      // If the disk is full, removing the conversations first makes room for the note.
      await this.noteDeleted(userId, ids).catch(async () => {
        await this.removeAll(userId, ids)
        await this.noteDeleted(userId, ids)
      })
    } catch (error) {
      for (const id of ids) deleted.delete(id)
      throw error
    }
    void this.cleanUp(userId, ids)
  }

  /**
   * Stores the conversation that `make` returns for the stored one, unless it is deleted or `make` returns undefined.
   */
  private async update(
    userId: string,
    id: string,
    make: (stored?: Conversation) => Conversation | undefined,
  ): Promise<Conversation | undefined> {
    const { summaries, deleted } = await this.indexOf(userId)
    return this.queue.run(recordId(userId, id), async () => {
      let made: Conversation | undefined
      let droppedTasks: string[] = []
      await this.records.change(recordId(userId, id), (stored) => {
        const before = conversationIn(stored)
        made = deleted.has(id) ? undefined : make(before)
        droppedTasks = tasksDropped(before, made)
        return made && { ...stored, userId, conversation: made }
      })
      if (!made || deleted.has(id)) return undefined
      summaries.set(id, toConversationSummary(made))
      if (droppedTasks.length > 0) void this.removeTasks(id, droppedTasks).catch(() => {}) // only takes room
      const conversation = made
      void this.listener.then(({ onStored }) => onStored(conversation))
      return conversation
    })
  }

  private async cleanUp(userId: string, ids: string[]): Promise<void> {
    await this.removeAll(userId, ids).catch((error: unknown) =>
      console.warn('[Conversations] 没有清理完，下次启动时继续:', error),
    )
  }

  private async noteDeleted(userId: string, ids: string[]): Promise<void> {
    await this.deletions.change(userId, (record) => ({
      ...record,
      ids: [...new Set([...idsIn(record), ...ids])],
    }))
  }

  private async removeAll(userId: string, ids: string[]): Promise<void> {
    if (ids.length === 0) return
    for (const id of ids) await this.remove(userId, id)
    const recordIds = ids.map((id) => recordId(userId, id))
    await this.queue.run(this.summaryFile, () => this.files.removeSummaries(this.summaryFile, recordIds))
  }

  private async remove(userId: string, id: string): Promise<void> {
    const ofConversation = { filters: { conversationId: id } }
    const withdrawn = this.store.collection('withdrawn_messages')
    const { items: parts } = await withdrawn.findAll(ofConversation)
    const { messages = [] } = (await this.stored(userId, id)) ?? {}
    const all = [...messages, ...parts.flatMap((part) => part.messages as ChatMessage[])]
    const taskIds = all.flatMap((message) => taskIdOf(message) ?? [])
    await (await this.listener).onDeleted(id, taskIds)
    await this.deleteTasks(taskIds)
    const checkpoints = this.store.collection('agent_checkpoints')
    const { items } = await checkpoints.findAll(ofConversation)
    for (const { id: key } of items) await checkpoints.delete(key)
    for (const { id: key } of parts) await withdrawn.delete(key)
    await this.store.collection('draft_attachments').delete(recordId(userId, id))
    await this.records.delete(recordId(userId, id))
    ;(await this.indexOf(userId)).summaries.delete(id)
  }

  private async removeTasks(id: string, taskIds: string[]): Promise<void> {
    await (await this.listener).onTasksDeleted(id, taskIds)
    await this.deleteTasks(taskIds)
  }

  private async deleteTasks(taskIds: string[]): Promise<void> {
    for (const taskId of taskIds) await this.store.collection('agent_tasks').delete(taskId)
  }

  private async stored(userId: string, id: string): Promise<Conversation | undefined> {
    return conversationIn(await this.records.findById(recordId(userId, id)))
  }

  private async indexOf(userId: string): Promise<Index> {
    return indexIn(await this.indexes, userId)
  }

  private async readIndexes(): Promise<Map<string, Index>> {
    const indexes = new Map<string, Index>()
    const shorts = await this.files.summaries(this.summaryFile, (record) => {
      const conversation = conversationIn(record)
      return conversation && { userId: String(record.userId), summary: toConversationSummary(conversation) }
    })
    for (const { userId, summary } of shorts) indexIn(indexes, userId).summaries.set(summary.id, summary)
    for (const record of (await this.deletions.findAll()).items)
      indexIn(indexes, record.id).deleted = new Set(idsIn(record))
    return indexes
  }
}

/** Returns the tasks whose messages a change has deleted because they had nothing to report. */
function tasksDropped(before?: Conversation, after?: Conversation): string[] {
  const { until, count } = after?.dropped ?? {}
  if (!before || until === undefined || before.dropped?.count === count) return []
  return before.messages.flatMap((message) => (isDropped(message, until) && taskIdOf(message)) || [])
}

function indexIn(indexes: Map<string, Index>, userId: string): Index {
  const known = indexes.get(userId) ?? { summaries: new Map(), deleted: new Set() }
  indexes.set(userId, known)
  return known
}

const recordId = (userId: string, id: string) => `${userId}/${id}`

function conversationIn(record: StoredRecord | null | undefined): Conversation | undefined {
  const conversation = (record as Partial<ConversationRecord> | null | undefined)?.conversation
  return isRecord(conversation) && Array.isArray(conversation.messages) ? conversation : undefined
}

const idsIn = (record: StoredRecord | undefined): string[] =>
  Array.isArray(record?.ids) ? record.ids.filter((id) => typeof id === 'string') : []
