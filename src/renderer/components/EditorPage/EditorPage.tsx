/*
 * Lays out the code editor page: side bar, editors with a bottom panel, and optionally a chat at
 * the right. The page component connects menus, file and Git watching and debugging through hooks,
 * then chooses between the full layout and a screen for no open folder. Which views are visible
 * comes from the shared layout state, while the sizes are local to each area and change as its
 * handle is dragged. Each area works out its size from the pointer and its own fixed edge.
 */
import { useRef, useState, type ReactNode } from 'react'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { usePageEvent } from '../../pageEvents'
import { ResizeHandle, clamp } from '../controls/layout/ResizeHandle'
import { workAreaRef } from '../controls/layout/workAreas'
import { StorageProblem } from '../controls/StorageProblem'
import { useMenuCommands } from '../controls/menuBar/useMenuCommands'
import { useMenuState } from '../controls/menuBar/useMenuState'
import { Breadcrumbs } from './breadcrumbs/Breadcrumbs'
import { sendContextToChat } from './commands/sendContextToChat'
import { EDITOR_COMMANDS } from './commands/editorCommands'
import { DebugToolbar } from './debugging/DebugToolbar'
import { useIsDebugging } from './debugging/useDebug'
import { useDebugging } from './debugging/useDebugging'
import { WorkspaceEditor } from './editor/WorkspaceEditor'
import { useFolderWatch } from './folder/fileChanges'
import { NoFolder } from './welcome/NoFolder'
import { useFirstFolder } from './folder/useFirstFolder'
import { useFolder } from './folder/useFolder'
import { useGitWatch } from './git/useGit'
import { connectLanguageServers } from './language/connectLanguageServers'
import { ActivityBar } from './frame/ActivityBar'
import { BottomPanel } from './frame/BottomPanel'
import { SIDE_VIEWS } from './frame/sideViews'
import { StatusBar } from './frame/StatusBar'
import { useLayout, useSideView } from './layout/useLayout'
import { WordPreview } from './frame/WordPreview'
import { CommandPalette } from './palette/CommandPalette'
import { useAutoSave } from './tabs/autoSave'
import { fileDrop } from './tabs/dropFiles'
import { protectTabs } from './tabs/persistence/protectTabs'
import { OutdatedNotice } from './tabs/OutdatedNotice'
import { useTabs } from './tabs/useTabs'
import { WelcomeScreen } from './welcome/WelcomeScreen'
import './editorPage.css'

// Runs once when the module is loaded, not each time the page is mounted.
connectLanguageServers()
/**
 * Also runs only once, before the first render; its result goes to `useFirstFolder`.
 */
const folderOfUnsaved = protectTabs()

interface EditorPageProps {
  /** Whether the page is visible. Its keyboard shortcuts work only then. */
  isShown: boolean
  onOpenSettings?(): void
  /** The folder that the chat works in. */
  chatWorkspace?: Workspace | null
  /** Shown at the right of the editor. */
  chatPanel?: ReactNode
}

/** The code editor page: an open folder with its files, terminals, Git and debugger. */
export function EditorPage({ isShown, onOpenSettings, chatWorkspace, chatPanel }: EditorPageProps) {
  const folder = useFolder(({ folder }) => folder)
  useMenuCommands(EDITOR_COMMANDS, isShown)
  // The layout stores whether the explorer is hidden, but the menu needs the opposite.
  const sidebarVisible = !useLayout(({ hideExplorer }) => hideExplorer)
  useMenuState({ sidebarVisible, autoSave: useAutoSave() }, isShown)
  // Unlike the call above, this one always reports, with false while the page is hidden. The hook
  // stands before `&&` so that it is called in every render.
  useMenuState({ isDebugging: useIsDebugging() && isShown })
  useFirstFolder({ isShown, unsaved: folderOfUnsaved, chatFolder: chatWorkspace })
  useFolderWatch()
  useGitWatch()
  useDebugging()
  usePageEvent('ai-chat:ask-editor', sendContextToChat)
  // Must stay below the hooks, since their number may not change between renders. With a chat
  // panel the page is kept even without a folder, and the notice takes the editor's place beside
  // the chat.
  if (!folder && !chatPanel) return <NoFolder onOpenSettings={onOpenSettings} />
  return (
    <div ref={workAreaRef} className="workspace">
      <div className="workspace-body">
        {folder ? (
          <>
            <ActivityBar />
            <SideBar />
            <EditorArea folder={folder} />
            <WordPreview />
          </>
        ) : (
          <NoFolder onOpenSettings={onOpenSettings} />
        )}
        {chatPanel && <ChatPanel>{chatPanel}</ChatPanel>}
      </div>
      {!chatPanel && <StorageProblem />}
      {folder && <StatusBar />}
      {folder && <CommandPalette />}
    </div>
  )
}

function SideBar() {
  const shownId = useSideView()
  // Kept while no view is shown, because the component stays mounted; a reopened side bar has its
  // last width.
  const [width, setWidth] = useState(260)
  const bar = useRef<HTMLElement>(null)
  const view = SIDE_VIEWS.find(({ id }) => id === shownId)
  // No view is selected, or its id is unknown: the bar and its handle are both left out.
  if (!view) return null
  // The left edge is fixed, so the width is the pointer's distance from it. With the edge at 48, x
  // = 348 gives 300, and x = 900 is limited to 500.
  const resize = (x: number) => setWidth(clamp(x - bar.current!.getBoundingClientRect().left, 180, 500))
  return (
    <>
      <aside ref={bar} className="workspace-side" style={{ width }} aria-label={view.label}>
        <view.View />
      </aside>
      <ResizeHandle direction="column" label="侧边栏宽度" onDrag={({ x }) => resize(x)} />
    </>
  )
}

function EditorArea({ folder }: { folder: Workspace }) {
  const hasTabs = useTabs(({ tabs }) => tabs.length > 0)
  const isBottomShown = useLayout(({ isBottomShown }) => isBottomShown)
  // Lives here rather than in the panel, so that the height survives hiding and showing it.
  const [height, setHeight] = useState(150)
  const area = useRef<HTMLElement>(null)
  const resize = (y: number) => {
    // This `height` is that of the whole area and hides the panel's state of the same name. With a
    // bottom of 900 and a height of 800, y = 700 gives a panel of 200; y = 50 is limited to 720,
    // which leaves 80 pixels above it.
    const { bottom, height } = area.current!.getBoundingClientRect()
    setHeight(clamp(bottom - y, 60, height - 80))
  }
  return (
    <section ref={area} className="workspace-editors" {...fileDrop}>
      <Breadcrumbs />
      <DebugToolbar />
      {hasTabs ? <WorkspaceEditor /> : <WelcomeScreen folder={folder} />}
      <OutdatedNotice />
      {isBottomShown && (
        <>
          <ResizeHandle direction="row" label="面板高度" onDrag={({ y }) => resize(y)} />
          <div className="workspace-bottom" style={{ height }}>
            <BottomPanel />
          </div>
        </>
      )}
    </section>
  )
}

function ChatPanel({ children }: { children: ReactNode }) {
  // Starts at 36% of the window's width: 360 for 1000 pixels, but 440 for 1440, where 518 would be
  // too wide. Resizing the window later doesn't change it.
  const [width, setWidth] = useState(() => clamp(innerWidth * 0.36, 320, 440))
  const panel = useRef<HTMLElement>(null)
  const resize = (x: number) => {
    // Read on each drag, so it follows the window's current size. In a window of 400 pixels 70%
    // would be 280, less than the minimum, so the limit never falls below 320.
    const most = Math.max(320, Math.floor(innerWidth * 0.7))
    // Here the right edge is fixed, so dragging to the left widens the panel: with the edge at
    // 1000, x = 600 gives 400.
    setWidth(clamp(panel.current!.getBoundingClientRect().right - x, 320, most))
  }
  return (
    <>
      <ResizeHandle direction="column" label="对话宽度" onDrag={({ x }) => resize(x)} />
      <aside ref={panel} className="workspace-chat" style={{ width }}>
        {children}
      </aside>
    </>
  )
}
