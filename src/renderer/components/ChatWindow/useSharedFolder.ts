import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ConversationPart } from '../../../shared/conversation'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { startNewConversation } from './state/chatStore'

/** The chat's folder is that of the other views, too. One that is opened there begins a new conversation here. */
export function useSharedFolder(
  conversation: ConversationPart | undefined,
  chatWorkspace: Workspace | null,
  onSetWorkspace: (workspace: Workspace | null) => void,
): void {
  const path = conversation?.workspacePath
  // By the time that one comes back, the conversation may have gone on to another: each would chase the other for ever.
  const [told] = useState(() => new WeakSet<Workspace>())
  const [first] = useState(chatWorkspace)
  /** Opened before the first conversation was read. */
  const early = useRef<Workspace>(undefined)
  const tell = useEffectEvent((path: string | undefined) => {
    const wanted = early.current
    early.current = undefined
    if (wanted && wanted.path !== path) return startNewConversation(wanted)
    if (!path || path === chatWorkspace?.path) return
    const folder = { path, name: conversation?.workspaceName ?? path }
    told.add(folder)
    onSetWorkspace(folder)
  })
  const follow = useEffectEvent((folder: Workspace) => {
    if (!conversation) early.current = folder.path === first?.path ? undefined : folder
    else if (!told.has(folder) && folder.path !== path) startNewConversation(folder)
  })
  const hasBegun = conversation !== undefined
  useEffect(() => {
    if (hasBegun) tell(path)
  }, [hasBegun, path])
  useEffect(() => {
    if (chatWorkspace) follow(chatWorkspace)
  }, [chatWorkspace])
}
