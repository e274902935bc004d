import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ConversationPart } from '../../../shared/conversation'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { startNewConversation } from './state/chatStore'

/**
 * Keeps the chat's folder and that of the other views in sync. Opening a folder in another view starts a new
 * conversation.
 */
export function useSharedFolder(
  conversation: ConversationPart | undefined,
  chatWorkspace: Workspace | null,
  onSetWorkspace: (workspace: Workspace | null) => void,
): void {
  const path = conversation?.workspacePath
  // The folders that this hook has reported to the other views. They are ignored when they come back, because the
  // active conversation may have changed meanwhile and the two sides would keep switching.
  const [reportedFolders] = useState(() => new WeakSet<Workspace>())
  const [first] = useState(chatWorkspace)
  /** A folder that was opened before the first conversation had been loaded. */
  const earlyFolder = useRef<Workspace>(undefined)
  const reportFolder = useEffectEvent((path: string | undefined) => {
    const wanted = earlyFolder.current
    earlyFolder.current = undefined
    if (wanted && wanted.path !== path) return startNewConversation(wanted)
    if (!path || path === chatWorkspace?.path) return
    const folder = { path, name: conversation?.workspaceName ?? path }
    reportedFolders.add(folder)
    onSetWorkspace(folder)
  })
  const follow = useEffectEvent((folder: Workspace) => {
    if (!conversation) earlyFolder.current = folder.path === first?.path ? undefined : folder
    else if (!reportedFolders.has(folder) && folder.path !== path) startNewConversation(folder)
  })
  const hasBegun = conversation !== undefined
  useEffect(() => {
    if (hasBegun) reportFolder(path)
  }, [hasBegun, path])
  useEffect(() => {
    if (chatWorkspace) follow(chatWorkspace)
  }, [chatWorkspace])
}
