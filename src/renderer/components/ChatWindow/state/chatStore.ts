import { create } from 'zustand'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { isEditorWindow } from '../../../editorWindow'
import { sendPageEvent } from '../../../pageEvents'
import { isServiceInProgram } from '../../../services/models/aiConfig'
import { hydrateSettings } from '../../../storage/settingsDb'
import {
  beginConversation,
  changeConversation,
  loadConversations,
  openConversation,
  unusedConversation,
  useConversationStore,
} from '../../../stores/conversations/conversationStore'
import {
  getLastActiveConversationId,
  getMainWindowConversationId,
  setLastActiveConversationId,
} from '../../../stores/conversations/lastActive'
import { afterComposition } from './composition'
import { keepDrafts, keptDrafts } from './keptDrafts'
import { followConversation, leavePage } from './sidePanel'

export const NEW_TITLE = '新对话'
/** The draft of a conversation in which nothing was said: the window's next such one takes it over. */
const unusedKey = () => (isEditorWindow() ? 'new beside the editor' : 'new')

interface ChatState {
  /** None until the last one has been read. */
  activeId: string
  /** What was typed and not sent, by conversation. */
  drafts: Record<string, string>
}

export const useChatStore = create<ChatState>()(() => ({ activeId: '', drafts: {} }))

/** Opens the signed-in user's last conversation. A browser that hasn't shown one yet takes the latest, in the folder if one is given. */
export async function openChat(folder?: Workspace | null): Promise<void> {
  useChatStore.setState({ activeId: '', drafts: {} })
  await loadConversations()
  const lastId = getLastActiveConversationId() ?? latestConversation(folder)
  if (!(await selectConversation(lastId ?? ''))) startNewConversation(folder)
  await hydrateSettings()
  useChatStore.setState(({ drafts }) => ({ drafts: { ...keptDrafts(), ...drafts } }))
  takeUnusedDraft()
}

/** Prefers the one that the main window shows: the editor's window is opened from there. */
function latestConversation(folder?: Workspace | null): string | undefined {
  const candidates = (useConversationStore.getState().summaries ?? [])
    .filter(({ workspacePath }) => !folder || workspacePath === folder.path)
    .toSorted((a, b) => a.lastActivityAt - b.lastActivityAt)
  return (candidates.find(({ id }) => id === getMainWindowConversationId()) ?? candidates.at(-1))?.id
}

/** A new conversation in the folder, if there is one. An empty one that waits already is taken. */
export function startNewConversation(folder?: Workspace | null): void {
  if (!useConversationStore.getState().summaries) return
  const now = Date.now()
  const id = unusedConversation()?.id ?? `conv-${now}`
  beginConversation({ id, title: NEW_TITLE, messages: [], createdAt: now, mode: 'craft', ...placeOf(folder) })
  takeUnusedDraft()
  activate(id)
  leavePage()
  if (!isServiceInProgram()) hostApi.deepseek.newConversation().catch(() => {}) // it keeps one for each account
}

/** The one that was asked for last: reading it may take longer than the next click. */
let wantedId = ''

/** Answers whether it exists. */
export async function selectConversation(id: string): Promise<boolean> {
  wantedId = id
  const conversation = await openConversation(id)
  if (conversation && wantedId === id) activate(id)
  return conversation !== undefined
}

function activate(conversationId: string): void {
  wantedId = conversationId
  followConversation(useChatStore.getState().activeId, conversationId)
  useChatStore.setState({ activeId: conversationId })
  setLastActiveConversationId(conversationId)
  sendPageEvent('conversation:active', { conversationId })
}

/** Work in a folder is the agent's: a conversation that only answers goes over to it. */
export function chooseFolder(id: string, folder: Workspace | null): void {
  changeConversation(id, (conversation) => ({
    ...conversation,
    ...placeOf(folder),
    ...(folder && conversation.mode === 'chat' && { mode: 'craft' }),
  }))
}

export function setDraft(id: string, text: string): void {
  useChatStore.setState(({ drafts }) => ({ drafts: { ...drafts, [id]: text } }))
  const textOf = (id = '') => useChatStore.getState().drafts[id] ?? ''
  keepDrafts({
    [id]: () => (id === unusedConversation()?.id ? '' : textOf(id)),
    [unusedKey()]: () => textOf(unusedConversation()?.id),
  })
}

/** A deleted conversation takes along what was typed in it. */
useConversationStore.subscribe(({ summaries }, before) => {
  if (!summaries || summaries === before.summaries) return
  const has = (list: typeof summaries | null, id: string) => list?.some((summary) => summary.id === id)
  for (const [id, text] of Object.entries(useChatStore.getState().drafts))
    if (text && has(before.summaries, id) && !has(summaries, id)) setDraft(id, '')
})

function takeUnusedDraft(): void {
  const id = unusedConversation()?.id
  const { [unusedKey()]: text, ...drafts } = useChatStore.getState().drafts
  if (id && text) useChatStore.setState({ drafts: { [id]: text, ...drafts } })
}

/** What was typed since it was sent stays. */
export function takeFromDraft(id: string, said: string): void {
  afterComposition(() => {
    const draft = useChatStore.getState().drafts[id] ?? ''
    setDraft(id, draft.replace(said, () => '').trim())
  })
}

export const placeOf = (folder?: Workspace | null) => ({
  workspacePath: folder?.path,
  workspaceName: folder?.name,
})
