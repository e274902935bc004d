import { Suspense, useEffect, useState, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { sendPageEvent, usePageEvent } from '../../pageEvents'
import type { UserProfile } from '../../services/session/authSession'
import { getSetting, setSetting, subscribeSettings } from '../../storage/settingsDb'
import { useMenuCommands } from '../controls/menuBar/useMenuCommands'
import { useMenuState } from '../controls/menuBar/useMenuState'
import { Questions } from '../controls/overlays/ask'
import { Toast } from '../controls/overlays/Toast'
import { useAutomationNotifications } from '../Automation/useAutomationNotifications'
import { Sidebar } from '../Sidebar/Sidebar'
import { openFolder as openInEditor } from '../Workspace/folder/useFolder'
import { useArtifacts } from '../../stores/artifacts/artifacts'
import { useEscapeSignal, useFullscreen, useMcpNews, useNotifications } from './hostEvents'
import { lazyPart } from '../../lazyPart'
import { Loading } from './Loading'
import { useDialogs } from './useDialogs'
import { pageEntries } from './pages'
import type { ViewId, ViewProps } from '../../views'
import type { Workspace } from '../../../shared/hostApi/workspace'

const Mascot = lazyPart(async () => (await import('../Mascot/Mascot')).Mascot)

/** The interface for a signed-in user: the side bar, the current view and dialogs. */
export function Workbench({ user }: { user: UserProfile }) {
  const [visited, setVisited] = useState<ViewId[]>(['chat']) // the current view is the last
  const view = visited.at(-1)!
  const setView = (view: ViewId) => setVisited((ids) => [...ids.filter((id) => id !== view), view])
  const [chatWorkspace, setChatWorkspace] = useState<Workspace | null>(null)
  const [sidebarVisible, toggleSidebar] = useSidebar()
  const { openSettings, openSettingsAt, connectModel, invite, openHelp, checkUpdate, leave, dialogs } =
    useDialogs()
  const artifacts = useArtifacts()

  const startChat = () => {
    setView('chat')
    sendPageEvent('menu:file:new-chat')
  }
  const openFolder = (folder: Workspace) => {
    if (view === 'workspace') return openInEditor(folder)
    setChatWorkspace(folder)
    setView('chat')
  }
  useMenuCommands({ 'file:new-chat': startChat })
  useMenuCommands(
    {
      'file:open-folder': ({ path, name }) => openFolder({ path: String(path), name: String(name) }),
      'window:toggle-sidebar': toggleSidebar,
    },
    view !== 'workspace', // the editor handles these commands itself
  )
  // Rendered synchronously, so that the input field can take the focus.
  usePageEvent('ai-chat:add', () => flushSync(() => setView('chat')))
  const fullscreen = useFullscreen()
  useMenuState({ signedIn: true, fullscreen, view: view === 'workspace' ? 'editor' : 'chat' })
  useMenuState({ sidebarVisible }, view !== 'workspace')
  useEffect(() => () => void window.hostApi?.menu.updateState({ signedIn: false, view: 'chat' }), [])
  useNotifications()
  useAutomationNotifications(setView)
  useMcpNews()
  useEscapeSignal()

  const viewProps: Omit<ViewProps, 'isShown'> = {
    chatWorkspace,
    onSetWorkspace: setChatWorkspace,
    artifacts,
    sidebarVisible,
    onToggleSidebar: toggleSidebar,
    onOpenSettings: openSettings,
    onNavigate: setView,
    onOpenInvite: invite,
    onConnectModel: connectModel,
  }
  return (
    <div className="app-container">
      {sidebarVisible && (
        <Sidebar
          user={user}
          activeView={view}
          onNavigate={setView}
          onNewChat={startChat}
          onOpenFolder={openFolder}
          onForgetFolder={(path) => setChatWorkspace((folder) => (folder?.path === path ? null : folder))}
          onOpenSettings={openSettingsAt}
          onConnectModel={connectModel}
          onOpenInvite={invite}
          onOpenHelp={() => openHelp('feedback')}
          onCheckUpdate={checkUpdate}
          onLogout={leave}
        />
      )}
      <main className="main-content">
        {pageEntries.map(([id, { Page, staysMounted }]) =>
          id === view || (staysMounted && visited.includes(id)) ? (
            <section key={id} className="main-content-panel" hidden={id !== view}>
              <Suspense fallback={<Loading />}>
                <Page {...viewProps} isShown={id === view} />
              </Suspense>
            </section>
          ) : null,
        )}
      </main>
      {dialogs}
      <Questions />
      <Toast />
      <Suspense>
        <Mascot />
      </Suspense>
    </div>
  )
}

/** Returns whether the side bar is visible, as stored in the settings. */
function useSidebar(): [isVisible: boolean, toggle: () => void] {
  const isVisible = useSyncExternalStore(subscribeSettings, () => getSetting('sidebarVisible') !== '0')
  return [isVisible, () => setSetting('sidebarVisible', isVisible ? '0' : '1')]
}
