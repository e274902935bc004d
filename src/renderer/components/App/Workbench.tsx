import { lazy, Suspense, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import type { UserProfile } from '../../services/authSession'
import { subscribeNotifications } from '../../services/notificationsClient'
import { getSetting, setSetting, subscribeSettings } from '../../stores/settingsDb'
import { Sidebar } from '../Sidebar/Sidebar'
import { useArtifacts } from './artifacts'
import { checkForUpdates } from './checkForUpdates'
import { useNotice } from './notice'
import { signOut } from './signOut'
import { viewEntries, type DocxPreview, type ViewId, type ViewProps, type Workspace } from './views'

const loadSettings = () => import('../Settings/SettingsModal')
const SettingsModal = lazy(async () => ({ default: (await loadSettings()).SettingsModal }))

/** The interface of a signed-in user: side bar, current view, dialogs. */
export function Workbench({ user }: { user: UserProfile }) {
  const [view, setView] = useState<ViewId>('chat')
  const [chatWorkspace, setChatWorkspace] = useState<Workspace | null>(null)
  const [docxPreview, setDocxPreview] = useState<DocxPreview | null>(null)
  const [sidebarVisible, toggleSidebar] = useSidebar()
  const [notice, showNotice] = useNotice()
  const artifacts = useArtifacts()

  const [settings, setSettings] = useState<{ isOpen: boolean; tab: string }>()
  const openSettings = (tab = settings?.tab ?? 'account') => setSettings({ isOpen: true, tab })
  const openWorkspace = (workspace: Workspace) => {
    setChatWorkspace(workspace)
    setView('chat')
  }
  const startChat = () => {
    setView('chat')
    document.dispatchEvent(new Event('menu:file:new-chat'))
  }

  useMenuCommands({
    'file:new-chat': startChat,
    'file:open-folder': ({ path, name }) => openWorkspace({ path: String(path), name: String(name) }),
    'file:settings': () => openSettings(),
    'window:toggle-sidebar': toggleSidebar,
  })
  useMenuState(sidebarVisible)
  useEffect(() => {
    const idle = requestIdleCallback(() => void loadSettings()) // so that they open at once
    return () => cancelIdleCallback(idle)
  }, [])
  useEscapeSignal()
  useEffect(
    () =>
      window.hostApi?.docx.onPreviewUpdate(({ source, title, html, docxPath }) => {
        if (source === 'agent') setDocxPreview({ title, html, docxPath })
      }),
    [],
  )
  useEffect(
    () =>
      subscribeNotifications(({ title }) => {
        window.dispatchEvent(new Event('notifications:updated'))
        showNotice(`🔔 ${title}`)
      }),
    [showNotice],
  )

  const viewProps: ViewProps = {
    chatWorkspace,
    onSetWorkspace: setChatWorkspace,
    docxPreview,
    onDocxPreviewConsumed: () => setDocxPreview(null),
    artifacts,
    sidebarVisible,
    onToggleSidebar: toggleSidebar,
    onOpenSettings: openSettings,
  }
  return (
    <div className="app-container">
      {sidebarVisible && (
        <Sidebar
          user={user}
          activeView={view}
          onNavigate={setView}
          onNewChat={startChat}
          onToggle={toggleSidebar}
          onOpenSettings={openSettings}
          onCheckUpdate={async () => showNotice(await checkForUpdates())}
          onLogout={signOut}
        />
      )}
      <main className="main-content">
        {viewEntries.map(([id, { Page, staysMounted }]) =>
          id === view || staysMounted ? (
            <section key={id} className="main-content-panel" hidden={id !== view}>
              <Suspense fallback={<div className="app-loading" />}>
                <Page {...viewProps} />
              </Suspense>
            </section>
          ) : null,
        )}
      </main>
      <Suspense>
        {settings && (
          <SettingsModal
            visible={settings.isOpen}
            initialTab={settings.tab}
            onClose={() => setSettings({ ...settings, isOpen: false })}
            onLogout={signOut}
          />
        )}
      </Suspense>
      {notice && (
        <div className="app-toast" role="status">
          {notice}
        </div>
      )}
    </div>
  )
}

/** Hidden or shown as it was left. */
function useSidebar(): [isVisible: boolean, toggle: () => void] {
  const isVisible = useSyncExternalStore(subscribeSettings, () => getSetting('sidebarVisible') !== '0')
  return [isVisible, () => setSetting('sidebarVisible', isVisible ? '0' : '1')]
}

type MenuCommand = (extra: Record<string, unknown>) => void

function useMenuCommands(commands: Record<string, MenuCommand>): void {
  const run = useEffectEvent((action: string, extra: Record<string, unknown>) => commands[action]?.(extra))
  useEffect(() => window.hostApi?.menu.onAction((action, extra) => run(action, extra)), [])
}

/** The menu names and marks its entries by this. */
function useMenuState(sidebarVisible: boolean): void {
  const [fullscreen, setFullscreen] = useState(false)
  useEffect(() => {
    void window.hostApi?.window.isFullscreen().then(setFullscreen)
    return window.hostApi?.window.onFullscreenChange(setFullscreen)
  }, [])
  useEffect(() => {
    void window.hostApi?.menu.updateState({ sidebarVisible, fullscreen })
  }, [sidebarVisible, fullscreen])
}

/** Lets whatever lies over the page close itself, wherever the focus is. */
function useEscapeSignal(): void {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.isComposing) document.dispatchEvent(new Event('global:escape'))
    }
    document.addEventListener('keydown', onKey, { capture: true })
    return () => document.removeEventListener('keydown', onKey, { capture: true })
  }, [])
}
