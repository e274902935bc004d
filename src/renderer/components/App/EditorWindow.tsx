import { Suspense, useEffect, useState } from 'react'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { editorWindowFolder } from '../../editorWindow'
import { usePageEvent } from '../../pageEvents'
import type { UserProfile } from '../../services/session/authSession'
import { useArtifacts } from '../../stores/artifacts/artifacts'
import { useAutomationNotifications } from '../Automation/useAutomationNotifications'
import { ChatWindow } from '../ChatWindow/ChatWindow'
import { Questions } from '../controls/overlays/ask'
import { showToast, Toast } from '../controls/overlays/Toast'
import { useMenuState } from '../controls/menuBar/useMenuState'
import { openFolder, useFolder } from '../EditorPage/folder/useFolder'
import { useEscapeSignal, useFullscreen } from './hostEvents'
import { ErrorBoundary } from './ErrorBoundary'
import { Loading } from './Loading'
import { EditorPage } from './pages'
import { useDialogs } from './useDialogs'
import { useTaskNotifications } from './useTaskNotifications'

/** This window has no other pages to open. */
const stay = () => {}

/**
 * A separate window with the code editor and the chat beside
 * it. The editor stays open after the user has signed out.
 */
export function EditorWindow({ user }: { user: UserProfile | null }) {
  const { openSettings, dialogs } = useDialogs()
  useShownFolder()
  useMenuState({ signedIn: true, view: 'editor', fullscreen: useFullscreen() })
  useEscapeSignal()
  useAutomationNotifications(stay)
  useTaskNotifications(stay)
  usePageEvent('ai-chat:add', () => {
    if (!user) showToast('请先在主窗口登录，再添加到 AI 对话')
  })
  return (
    <div className="app-container">
      <main className="main-content">
        <Suspense fallback={<Loading />}>
          <EditorPage
            isShown
            onOpenSettings={openSettings}
            chatPanel={
              user && (
                <ErrorBoundary key={user.id}>
                  <DockedChat onOpenSettings={openSettings} />
                </ErrorBoundary>
              )
            }
          />
        </Suspense>
      </main>
      {dialogs}
      <Questions />
      <Toast />
    </div>
  )
}

/**
 * The chat of the editor window. It uses the editor's folder until the user chooses another one for it, and
 * again when another folder is opened in the editor.
 */
function DockedChat({ onOpenSettings }: { onOpenSettings(): void }) {
  const editorFolder = useFolder(({ folder }) => folder)
  const [own, setOwn] = useState<{ folder: Workspace | null; beside: Workspace | null }>()
  return (
    <ChatWindow
      isDocked
      chatWorkspace={own?.beside === editorFolder ? own.folder : editorFolder}
      onSetWorkspace={(folder) => setOwn({ folder, beside: editorFolder })}
      artifacts={useArtifacts()}
      onOpenSettings={onOpenSettings}
    />
  )
}

/** Opens the folder from the window's address, and updates the address when another folder is opened. */
function useShownFolder(): void {
  const folder = useFolder(({ folder }) => folder)
  useEffect(() => {
    const open = () => {
      const folder = editorWindowFolder()
      if (folder) openFolder(folder)
    }
    open()
    window.addEventListener('popstate', open) // the program has changed the address
    return () => window.removeEventListener('popstate', open)
  }, [])
  useEffect(() => {
    if (!folder) return
    document.title = `编辑器 - ${folder.name}`
    history.replaceState(null, '', `/?${new URLSearchParams({ mode: 'editor', ...folder })}`)
  }, [folder])
}
