/*
 * Holds the unsent attachments in memory, one list for each conversation id.
 */
import { create } from 'zustand'
import type { ChatAttachment } from '../../../../../shared/conversation'

/** The attachments of unsent messages, by conversation. */
const useStore = create<Record<string, ChatAttachment[]>>()(() => ({}))

/**
 * One shared array, because a new one on each call would look like a change to the store's
 * subscribers. It must not be modified in place.
 */
const none: ChatAttachment[] = []

export const attachmentsOf = (conversationId: string): ChatAttachment[] =>
  useStore.getState()[conversationId] ?? none

export const useAttachments = (conversationId: string): ChatAttachment[] =>
  useStore((attached) => attached[conversationId] ?? none)

export function changeAttachments(
  conversationId: string,
  change: (attached: ChatAttachment[]) => ChatAttachment[],
): void {
  useStore.setState({ [conversationId]: change(attachmentsOf(conversationId)) })
}
