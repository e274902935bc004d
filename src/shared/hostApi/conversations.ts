import type { Conversation, ConversationChange, ConversationPart, ConversationSummary } from '../conversation'

/** A user's conversations, kept in the user-data folder: every window and every browser finds the same ones. */
export interface ConversationsApi {
  /** All of them in short, and the ids of those that were deleted. */
  list(userId: string): Promise<{ conversations: ConversationSummary[]; deleted: string[] }>
  read(userId: string, id: string): Promise<Conversation | null>
  /** Only the messages from one place up to another. A negative `from` counts from the end. */
  readPart(userId: string, id: string, from: number, to?: number): Promise<ConversationPart | null>
  /** "incomplete" asks for all of it: earlier messages are missing here. */
  change(userId: string, change: ConversationChange): Promise<'stored' | 'incomplete' | 'deleted'>
  /** What the cloud service has of them; answers those that are new or longer now. */
  takeOver(userId: string, remote: Conversation[]): Promise<ConversationSummary[]>
  /** With all that their tasks have left. */
  delete(userId: string, ids: string[]): Promise<void>
}
