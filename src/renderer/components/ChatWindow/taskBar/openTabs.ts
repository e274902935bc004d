import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react'
import type { ConversationPart, ConversationSummary } from '../../../../shared/conversation'
import { parseList } from '../../../../shared/record'
import { sendPageEvent } from '../../../pageEvents'
import { currentUserKey } from '../../../services/session/currentUserKey'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'
import { deleteConversation, useConversationStore } from '../../../stores/conversations/conversationStore'
import { showToast } from '../../controls/overlays/Toast'
import { selectConversation, useChatStore } from '../state/chatStore'

/** The setting's key contains the user, because each user has other conversations. */
const settingOfUser = () => `chat.open-tabs:${currentUserKey()}`

type Tab = Pick<ConversationSummary, 'id' | 'title' | 'mode'> & { taskStatus?: string }

const read = (stored = getSetting(settingOfUser())): string[] =>
  parseList(stored).filter((id): id is string => typeof id === 'string')

/** Returns the conversations with a tab above the chat. The active one is always included. */
export function useOpenTabs(shown: ConversationPart): Tab[] {
  const stored = useSyncExternalStore(subscribeSettings, () => getSetting(settingOfUser()))
  const summaries = useConversationStore(({ summaries }) => summaries)
  const { id, title, mode } = shown
  const tabs = useMemo(() => {
    const known = new Map<string, Tab>(summaries?.map((summary) => [summary.id, summary]))
    // A new conversation isn't in the list before its first message.
    if (!known.has(id)) known.set(id, { id, title, mode })
    return [...new Set([...read(stored), id])].flatMap((id) => known.get(id) ?? [])
  }, [stored, summaries, id, title, mode])

  const keep = useEffectEvent((tabs: Tab[]) => {
    const ids = JSON.stringify(tabs.map(({ id }) => id))
    if (summaries && ids !== stored) setSetting(settingOfUser(), ids)
  })
  useEffect(() => keep(tabs), [tabs])
  return tabs
}

/** Closes a tab. If it was active, the next tab is activated, or else the last one. */
export async function closeTab(id: string): Promise<void> {
  const at = read().indexOf(id)
  const left = read().filter((other) => other !== id)
  if (useChatStore.getState().activeId === id) {
    const next = left[at] ?? left.at(-1)
    // The new conversation uses the same folder.
    if (!next || !(await selectConversation(next))) sendPageEvent('menu:file:new-chat')
  }
  setSetting(settingOfUser(), JSON.stringify(read().filter((other) => other !== id)))
}

export async function deleteTask(id: string): Promise<void> {
  await closeTab(id)
  await deleteConversation(id).catch(() => showToast('没有删除，请稍后再试'))
}
