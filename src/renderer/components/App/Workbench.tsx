/*
 * Lays out the window of a signed-in user and decides which page is shown. The list of visited
 * views drives this: its last entry is the current view, and earlier ones stay mounted but hidden
 * if their page asks for it. Menu commands, notifications and the side bar all change the view
 * through setView. The chat's folder is kept here too, because both the side bar and the pages set
 * it. Pages, side bar and mascot have error boundaries of their own, so that one failing part
 * doesn't take down the rest.
 */
import { Suspense, useEffect, useState, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { sendPageEvent, usePageEvent } from '../../pageEvents'
import type { UserProfile } from '../../services/session/authSession'
import { getSetting, setSetting, subscribeSettings } from '../../storage/settingsDb'
import { closeSidePanel, useSidePanel } from '../ChatWindow/state/sidePanel'
import { useMenuCommands } from '../controls/menuBar/useMenuCommands'
import { useMenuState } from '../controls/menuBar/useMenuState'
import { Questions } from '../controls/overlays/ask'
import { PlainIfBroken } from '../controls/PlainIfBroken'
import { Toast } from '../controls/overlays/Toast'
import { useAutomationNotifications } from '../Automation/useAutomationNotifications'
import { Sidebar } from '../Sidebar/Sidebar'
import { openFolder as openInEditor } from '../EditorPage/folder/useFolder'
import { useArtifacts } from '../../stores/artifacts/artifacts'
import { useEscapeSignal, useFullscreen, useMcpNews, useNotifications } from './hostEvents'
import { lazyPart } from '../../lazyPart'
import { ErrorBoundary } from './ErrorBoundary'
import { Loading } from './Loading'
import { useDialogs } from './useDialogs'
import { useTaskNotifications } from './useTaskNotifications'
import { pageEntries } from './pages'
import type { ViewId, ViewProps } from '../../views'
import type { Workspace } from '../../../shared/hostApi/workspace'

const Mascot = lazyPart(async () => (await import('../Mascot/Mascot')).Mascot)

/** The interface for a signed-in user: the side bar, the current view and dialogs. */
export function Workbench({ user }: { user: UserProfile }) {
  const [visited, setVisited] = useState<ViewId[]>(['chat']) // the current view is the last
  const view = visited.at(-1)!
  // Moves the view to the end without repeating it: from ['chat', 'workspace'], opening 'chat'
  // gives ['workspace', 'chat']. The list is never empty, which the '!' above relies on.
  const setView = (view: ViewId) => setVisited((ids) => [...ids.filter((id) => id !== view), view])
  const [chatWorkspace, setChatWorkspace] = useState<Workspace | null>(null)
  const [sidebarVisible, toggleSidebar] = useSidebar(view === 'chat')
  const { openSettings, openSettingsAt, connectModel, invite, openHelp, checkUpdate, leave, dialogs } =
    useDialogs()
  const artifacts = useArtifacts()

  const startChat = () => {
    setView('chat')
    sendPageEvent('menu:file:new-chat')
  }
  // In the workspace view the folder opens in the editor, and the chat keeps its own. From any
  // other view it becomes the chat's folder, and the chat is shown.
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
  // Read once here, because both the hook and its value belong to this render.
  const fullscreen = useFullscreen()
  // The menu knows just two views, so every page except the workspace is reported as 'chat'.
  useMenuState({ signedIn: true, fullscreen, view: view === 'workspace' ? 'editor' : 'chat' })
  useMenuState({ sidebarVisible }, view !== 'workspace')
  // The effect only returns a cleanup, so the menu is told about the sign-out when the workbench
  // is unmounted, not on each change of view.
  useEffect(() => () => void window.hostApi?.menu.updateState({ signedIn: false, view: 'chat' }), [])
  useNotifications()
  useAutomationNotifications(setView)
  useTaskNotifications(setView)
  useMcpNews()
  useEscapeSignal()

  // Shared by all pages. isShown is left out because it differs for each page and is added where
  // the page is rendered.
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
        <PlainIfBroken>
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
        </PlainIfBroken>
      )}
      <main className="main-content">
        {pageEntries.map(([id, { Page, staysMounted }]) =>
          id === view || (staysMounted && visited.includes(id)) ? (
            <section key={id} className="main-content-panel" hidden={id !== view}>
              <ErrorBoundary>
                <Suspense fallback={<Loading />}>
                  <Page {...viewProps} isShown={id === view} />
                </Suspense>
              </ErrorBoundary>
            </section>
          ) : null,
        )}
      </main>
      {dialogs}
      <Questions />
      <Toast />
      <PlainIfBroken>
        <Suspense>
          <Mascot />
        </Suspense>
      </PlainIfBroken>
    </div>
  )
}

/** The least width for the side bar, the conversation and the side panel beside each other. */
const ALL_WIDTH = 240 + 360 + 410

/**
 * Returns whether the side bar is visible. It is as the user has set it, except that it makes room for the
 * chat's side panel in a narrow window. To show it there, the panel has to be closed.
 */
function useSidebar(isInChat: boolean): [isVisible: boolean, toggle: () => void] {
  // A setting that was never stored counts as visible; only '0' hides the side bar.
  const isWanted = useSyncExternalStore(subscribeSettings, () => getSetting('sidebarVisible') !== '0')
  // The widths add up to 1010, so 1009 is narrow and 1010 isn't. As the snapshot is a boolean,
  // resizing renders again only when this limit is crossed.
  const isNarrow = useSyncExternalStore(subscribeResize, () => innerWidth < ALL_WIDTH)
  const hasSidePanel = useSidePanel(({ isOpen }) => isOpen)
  // The stored setting isn't changed by this, so the side bar returns by itself once the panel
  // closes, the window grows or another view is opened.
  const givesWay = isInChat && isNarrow && hasSidePanel
  const isVisible = isWanted && !givesWay
  const toggle = () => {
    // While the side bar gives way, isVisible is false and '1' is stored below. That alone would
    // show nothing, because the open panel would still hide it.
    if (givesWay) closeSidePanel()
    setSetting('sidebarVisible', isVisible ? '0' : '1')
  }
  return [isVisible, toggle]
}

/**
 * Defined outside the hook, because useSyncExternalStore subscribes again whenever it gets a
 * different function.
 */
function subscribeResize(listener: () => void): () => void {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}
