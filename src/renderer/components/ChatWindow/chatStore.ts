import { create } from 'zustand'
import type { GeneratedFile } from '../../../shared/agent/work'
import { sendPageEvent } from '../../pageEvents'
import {
  clearLastActiveConversationId,
  getLastActiveConversationId,
  lastActiveConversationKey,
  loadConversations,
  pendingConversationsSave,
} from '../../stores/conversations/conversationStore'
import type { Conversation } from '../../stores/conversations/conversation'
import type { Workspace } from '../../../shared/hostApi/workspace'

export const NEW_TITLE = '新对话'

interface ChatState {
  /** None until the stored ones have been read. */
  conversations: Conversation[] | null
  activeId: string
  /** What was typed and not sent, by conversation. */
  drafts: Record<string, string>
  /** The document that is shown beside the conversation. */
  reading?: GeneratedFile
}

export const useChatStore = create<ChatState>()(() => ({ conversations: null, activeId: '', drafts: {} }))

export const conversationById = (id: string): Conversation | undefined =>
  useChatStore.getState().conversations?.find((conversation) => conversation.id === id)

/** Begins with the conversation that was open last, of whoever is signed in now. */
export async function openChat(): Promise<void> {
  useChatStore.setState({ conversations: null, activeId: '', drafts: {} })
  const conversations = await loadConversations()
  useChatStore.setState({ conversations })
  const lastId = getLastActiveConversationId() ?? ''
  if (conversationById(lastId)) showConversation(lastId)
  else startConversation()
}

/** Takes over what other windows and the side bar changed. */
export async function reloadConversations(): Promise<void> {
  const { conversations, activeId } = useChatStore.getState()
  if (!conversations) return
  const loaded = await loadConversations(conversations)
  const shown = useChatStore.getState().conversations ?? [] // may have gone on while the others were read
  const isOwn = (conversation: Conversation) => conversations.includes(conversation)
  const changed = new Map(shown.filter((conversation) => !isOwn(conversation)).map((own) => [own.id, own]))
  const merged = loaded.map((conversation) => changed.get(conversation.id) ?? conversation)
  const added = [...changed.values()].filter(
    ({ id }) => !loaded.some((conversation) => conversation.id === id),
  )
  useChatStore.setState({ conversations: [...added, ...merged] })
  if (!conversationById(activeId)) startConversation()
}

/** A new conversation in the folder, if there is one. An empty one that waits already is taken. */
export function startConversation(folder?: Workspace | null): void {
  const { conversations } = useChatStore.getState()
  if (!conversations) return
  const unused = conversations.find(({ messages }) => messages.length === 0)
  const now = Date.now()
  const id = unused?.id ?? `conv-${now}`
  const conversation = { id, title: NEW_TITLE, messages: [], createdAt: now, ...folderFields(folder) }
  const others = conversations.filter((other) => other !== unused)
  useChatStore.setState({ conversations: [conversation, ...others] })
  showConversation(id)
}

export function showConversation(conversationId: string): void {
  useChatStore.setState({ activeId: conversationId, reading: undefined })
  if (conversationId) localStorage.setItem(lastActiveConversationKey(), conversationId)
  else clearLastActiveConversationId()
  sendPageEvent('conversation:active', { conversationId })
}

export function forgetConversation(id: string): void {
  const { conversations, activeId } = useChatStore.getState()
  if (!conversations) return
  useChatStore.setState({ conversations: conversations.filter((conversation) => conversation.id !== id) })
  if (activeId === id) startConversation()
}

/** Work in a folder is the agent's: a conversation that has not begun goes over to it. */
export function chooseFolder(id: string, folder: Workspace | null): void {
  changeConversation(id, (conversation) => ({
    ...conversation,
    ...(conversation.messages.length === 0 ? folderFields(folder) : placeOf(folder)),
  }))
}

export function changeConversation(id: string, change: (conversation: Conversation) => Conversation): void {
  const { conversations } = useChatStore.getState()
  if (!conversations) return
  const changed = conversations.map((conversation) =>
    conversation.id === id ? change(conversation) : conversation,
  )
  useChatStore.setState({ conversations: changed })
  pendingConversationsSave.set(changed)
}

export const readDocument = (reading?: GeneratedFile): void => useChatStore.setState({ reading })

export const setDraft = (id: string, text: string): void =>
  useChatStore.setState(({ drafts }) => ({ drafts: { ...drafts, [id]: text } }))

export const placeOf = (folder?: Workspace | null) => ({
  workspacePath: folder?.path,
  workspaceName: folder?.name,
})

const folderFields = (folder?: Workspace | null) => ({
  mode: folder ? 'craft' : 'chat',
  ...placeOf(folder),
})
