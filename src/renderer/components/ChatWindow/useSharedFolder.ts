import { useEffect, useEffectEvent, useState } from 'react'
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
  const tell = useEffectEvent((path: string) => {
    if (path === chatWorkspace?.path) return
    const folder = { path, name: conversation?.workspaceName ?? path }
    told.add(folder)
    onSetWorkspace(folder)
  })
  const follow = useEffectEvent((folder: Workspace) => {
    if (conversation && !told.has(folder) && folder.path !== path) startNewConversation(folder)
  })
  useEffect(() => {
    if (path) tell(path)
  }, [path])
  useEffect(() => {
    if (chatWorkspace) follow(chatWorkspace)
  }, [chatWorkspace])
}
