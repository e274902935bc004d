import { create } from 'zustand'
import type { ChatAttachment } from '../../../../shared/conversation'
import { unusedConversation } from '../../../stores/conversations/conversationStore'
import { readDraftAttachments, storeDraftAttachments } from '../../../stores/conversations/draftAttachments'
import { unusedKey } from './storedDrafts'

/** The attachments of unsent messages, by conversation. */
const useStore = create<Record<string, ChatAttachment[]>>()(() => ({}))

/** The attachments as they were last read or stored, by the key of their draft. */
const stored = new Map<string, ChatAttachment[]>()

const none: ChatAttachment[] = []

export const attachmentsOf = (conversationId = ''): ChatAttachment[] =>
  useStore.getState()[conversationId] ?? none

export const useAttachments = (conversationId: string): ChatAttachment[] =>
  useStore((attached) => attached[conversationId] ?? none)

export function changeAttachments(
  id: string,
  change: (attached: ChatAttachment[]) => ChatAttachment[],
): void {
  useStore.setState({ [id]: change(attachmentsOf(id)) })
  const unusedId = unusedConversation()?.id
  store(id, id === unusedId ? none : attachmentsOf(id))
  store(unusedKey(), attachmentsOf(unusedId))
}

function store(key: string, files: ChatAttachment[]): void {
  const known = stored.get(key) ?? none
  if (files === known || files.length + known.length === 0) return
  stored.set(key, files)
  storeDraftAttachments(key, files)
}

/** Adds the attachments that an earlier run of the program has stored for the conversation's draft. */
export async function loadAttachments(id: string): Promise<void> {
  const key = id === unusedConversation()?.id ? unusedKey() : id
  if (stored.has(key)) return
  stored.set(key, none)
  const files = await readDraftAttachments(key).catch(() => none)
  if (files.length === 0 || stored.get(key) !== none) return
  stored.set(key, files)
  useStore.setState({ [id]: [...files, ...attachmentsOf(id)] })
}

/** Forgets the attachments in this window, because another user may have signed in. The stored ones are kept. */
export function unloadAttachments(): void {
  stored.clear()
  useStore.setState({}, true)
}
