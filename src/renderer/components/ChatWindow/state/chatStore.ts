import { create } from 'zustand'
import type { ChatAttachment, Conversation, ConversationPart } from '../../../../shared/conversation'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { messageOf } from '../../../../shared/result'
import { sendPageEvent } from '../../../pageEvents'
import { isServiceInProgram } from '../../../services/models/aiConfig'
import { hydrateSettings } from '../../../storage/settingsDb'
import {
  beginConversation,
  changeConversation,
  conversationById,
  loadConversations,
  openConversation,
  unusedConversation,
  useConversationStore,
} from '../../../stores/conversations/conversationStore'
import {
  getLastActiveConversationId,
  getMainWindowConversationId,
  rememberChoices,
  rememberedChoices,
  setLastActiveConversationId,
} from '../../../stores/conversations/lastActive'
import { showToast } from '../../controls/overlays/Toast'
import { changeAttachments, unloadAttachments } from './attachments'
import { afterComposition } from './composition'
import { storeDrafts, storedDrafts, unusedKey } from './storedDrafts'
import { switchConversation, clearPreview } from './sidePanel'

export const NEW_TITLE = '新对话'

interface ChatState {
  /** Empty until the last conversation has been loaded. */
  activeId: string
  /** Unsent texts, by conversation. */
  drafts: Record<string, string>
}

export const useChatStore = create<ChatState>()(() => ({ activeId: '', drafts: {} }))

/** Opens the user's last conversation. A browser without one opens the latest, or the latest in the given folder. */
export async function openChat(folder?: Workspace | null): Promise<void> {
  useChatStore.setState({ activeId: '', drafts: {} })
  unloadAttachments()
  await loadConversations()
  const activeId = getLastActiveConversationId()
  const isOpen = await selectConversation(activeId ?? latestConversation(folder) ?? '')
  // The window's own folder takes precedence over the remembered one.
  if (!isOpen)
    startNewConversation(folder, { ...rememberedChoices(activeId), ...(folder && workspaceFields(folder)) })
  await hydrateSettings()
  useChatStore.setState(({ drafts }) => ({ drafts: { ...storedDrafts(), ...drafts } }))
  takeUnusedDraft()
}

/**
 * Returns the latest conversation, but prefers the one in the main window, because the editor window is opened from
 * there.
 */
function latestConversation(folder?: Workspace | null): string | undefined {
  const candidates = (useConversationStore.getState().summaries ?? [])
    .filter(({ workspacePath }) => !folder || workspacePath === folder.path)
    .toSorted((a, b) => a.lastActivityAt - b.lastActivityAt)
  return (candidates.find(({ id }) => id === getMainWindowConversationId()) ?? candidates.at(-1))?.id
}

/** Starts a new conversation, optionally in a folder. An unused one is reused. */
export function startNewConversation(folder?: Workspace | null, choices: Partial<Conversation> = {}): void {
  if (!useConversationStore.getState().summaries) return
  const now = Date.now()
  const id = unusedConversation()?.id ?? `conv-${now}`
  beginConversation({
    id,
    title: NEW_TITLE,
    messages: [],
    createdAt: now,
    mode: 'craft',
    ...workspaceFields(folder),
    ...choices,
  })
  takeUnusedDraft()
  activate(id)
  clearPreview()
  // The service keeps one conversation for each account.
  if (!isServiceInProgram()) hostApi.deepseek.newConversation().catch(() => {})
}

/** The conversation that was requested last. The user may select another one while the first is being loaded. */
let requestedId = ''

/** Opens a conversation. Returns whether it exists and can be read. */
export async function selectConversation(id: string): Promise<boolean> {
  requestedId = id
  const conversation = await openConversation(id).catch((error: unknown) => {
    showToast(`打不开这个对话：${messageOf(error)}`)
    return undefined
  })
  if (conversation && requestedId === id) activate(id)
  return conversation !== undefined
}

function activate(conversationId: string): void {
  requestedId = conversationId
  switchConversation(useChatStore.getState().activeId, conversationId)
  useChatStore.setState({ activeId: conversationId })
  setLastActiveConversationId(conversationId)
  sendPageEvent('conversation:active', { conversationId })
}

/**
 * Sets the conversation's folder. Only the agent can work in a folder, so the mode "chat" is replaced by the agent's
 * mode.
 */
export function chooseFolder(id: string, folder: Workspace | null): void {
  changeConversation(id, (conversation) => ({
    ...conversation,
    ...workspaceFields(folder),
    ...(folder && conversation.mode === 'chat' && { mode: 'craft' }),
  }))
}

export function setDraft(id: string, text: string): void {
  useChatStore.setState(({ drafts }) => ({ drafts: { ...drafts, [id]: text } }))
  const textOf = (id = '') => useChatStore.getState().drafts[id] ?? ''
  storeDrafts({
    [id]: () => (id === unusedConversation()?.id ? '' : textOf(id)),
    [unusedKey()]: () => textOf(unusedConversation()?.id),
  })
}

/** Deletes the drafts of deleted conversations. */
useConversationStore.subscribe(({ summaries }, before) => {
  if (!summaries || summaries === before.summaries) return
  const has = (list: typeof summaries | null, id: string) => list?.some((summary) => summary.id === id)
  for (const [id, text] of Object.entries(useChatStore.getState().drafts))
    if (text && has(before.summaries, id) && !has(summaries, id)) setDraft(id, '')
})

let remembered: ConversationPart | undefined

/** Remembers the folder and the mode of a new conversation, as its draft is kept. */
function rememberNewConversation(): void {
  const active = conversationById(useChatStore.getState().activeId)
  if (!active || active === remembered || active !== unusedConversation()) return
  remembered = active
  rememberChoices(active)
}
useChatStore.subscribe(rememberNewConversation)
useConversationStore.subscribe(rememberNewConversation)

function takeUnusedDraft(): void {
  const id = unusedConversation()?.id
  const { [unusedKey()]: text, ...drafts } = useChatStore.getState().drafts
  if (id && text) useChatStore.setState({ drafts: { [id]: text, ...drafts } })
}

/** Removes the sent text and files from the draft, and keeps what was added since. */
export function removeFromDraft(id: string, userText: string, files: ChatAttachment[] = []): void {
  changeAttachments(id, (attached) => attached.filter((file) => !files.includes(file)))
  afterComposition(() => {
    const draft = useChatStore.getState().drafts[id] ?? ''
    setDraft(id, draft.replace(userText, () => '').trim())
  })
}

export const workspaceFields = (folder?: Workspace | null) => ({
  workspacePath: folder?.path,
  workspaceName: folder?.name,
})
