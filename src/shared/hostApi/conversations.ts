import type { Conversation, ConversationChange, ConversationPart, ConversationSummary } from '../conversation'

/** The user's conversations. They are stored in the user-data folder, so that all windows and browsers share them. */
export interface ConversationsApi {
  /** Returns summaries of all conversations, and the ids of deleted ones. */
  list(userId: string): Promise<{ conversations: ConversationSummary[]; deleted: string[] }>
  read(userId: string, id: string): Promise<Conversation | null>
  /** Reads the messages from one index up to another. A negative `from` counts from the end. */
  readPart(userId: string, id: string, from: number, to?: number): Promise<ConversationPart | null>
  /**
   * Stores a change. "incomplete" means that earlier messages are missing here, and that the whole conversation must be
   * sent.
   */
  change(userId: string, change: ConversationChange): Promise<'stored' | 'incomplete' | 'deleted'>
  /** Imports conversations from the cloud service. Returns those that are new or have more messages than before. */
  takeOver(userId: string, remote: Conversation[]): Promise<ConversationSummary[]>
  /** Deletes conversations, with the stored data of their tasks. */
  delete(userId: string, ids: string[]): Promise<void>
}
