import { create } from 'zustand'
import type { GeneratedFile } from '../../../shared/agent/work'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { sendPageEvent } from '../../pageEvents'
import {
  beginConversation,
  changeConversation,
  getLastActiveConversationId,
  lastActiveConversationKey,
  loadConversations,
  openConversation,
  unusedConversation,
  useConversationStore,
} from '../../stores/conversations/conversationStore'

export const NEW_TITLE = '新对话'

interface ChatState {
  /** None until the last one has been read. */
  activeId: string
  /** What was typed and not sent, by conversation. */
  drafts: Record<string, string>
  /** The document that is shown beside the conversation. */
  reading?: GeneratedFile
}

export const useChatStore = create<ChatState>()(() => ({ activeId: '', drafts: {} }))

/** Begins with the conversation that was open last, of whoever is signed in now. */
export async function openChat(): Promise<void> {
  useChatStore.setState({ activeId: '', drafts: {} })
  await loadConversations()
  if (!(await showConversation(getLastActiveConversationId() ?? ''))) startConversation()
}

/** A new conversation in the folder, if there is one. An empty one that waits already is taken. */
export function startConversation(folder?: Workspace | null): void {
  if (!useConversationStore.getState().summaries) return
  const now = Date.now()
  const id = unusedConversation()?.id ?? `conv-${now}`
  beginConversation({ id, title: NEW_TITLE, messages: [], createdAt: now, ...folderFields(folder) })
  activate(id)
}

/** The one that was asked for last: reading it may take longer than the next click. */
let wantedId = ''

/** Answers whether it exists. */
export async function showConversation(id: string): Promise<boolean> {
  wantedId = id
  const conversation = await openConversation(id)
  if (conversation && wantedId === id) activate(id)
  return conversation !== undefined
}

function activate(conversationId: string): void {
  wantedId = conversationId
  useChatStore.setState({ activeId: conversationId, reading: undefined })
  localStorage.setItem(lastActiveConversationKey(), conversationId)
  sendPageEvent('conversation:active', { conversationId })
}

/** Work in a folder is the agent's: a conversation that has not begun goes over to it. */
export function chooseFolder(id: string, folder: Workspace | null): void {
  changeConversation(id, (conversation) => ({
    ...conversation,
    ...(conversation.messages.length === 0 ? folderFields(folder) : placeOf(folder)),
  }))
}

export const readDocument = (reading?: GeneratedFile): void => useChatStore.setState({ reading })

export const setDraft = (id: string, text: string): void =>
  useChatStore.setState(({ drafts }) => ({ drafts: { ...drafts, [id]: text } }))

/** What was typed since it was sent stays. */
export function takeFromDraft(id: string, said: string): void {
  const draft = useChatStore.getState().drafts[id] ?? ''
  setDraft(id, draft.replace(said, () => '').trim())
}

export const placeOf = (folder?: Workspace | null) => ({
  workspacePath: folder?.path,
  workspaceName: folder?.name,
})

const folderFields = (folder?: Workspace | null) => ({
  mode: folder ? 'craft' : 'chat',
  ...placeOf(folder),
})
