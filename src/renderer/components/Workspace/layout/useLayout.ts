import { create } from 'zustand'

export type SideViewId = 'explorer' | 'search' | 'scm' | 'run' | 'extensions'
export type BottomTabId = 'problems' | 'output' | 'debug-console' | 'terminal' | 'ports' | 'webview'

interface Layout {
  /** The view in the side bar, also while that is hidden. */
  activeActivity: SideViewId
  hideExplorer: boolean
  isBottomShown: boolean
  bottomTab: BottomTabId
  /** Which list the palette offers, while it is open. */
  palette: 'commands' | 'files' | null
}

/** What of the workspace is in sight. Every start of the page begins with these. */
export const useLayout = create<Layout>()(() => ({
  activeActivity: 'explorer',
  hideExplorer: false,
  isBottomShown: true,
  bottomTab: 'terminal',
  palette: null,
}))

/** What the side bar shows; null while it is hidden. */
export const useSideView = (): SideViewId | null =>
  useLayout(({ activeActivity, hideExplorer }) => (hideExplorer ? null : activeActivity))

export const showSidebarView = (id: SideViewId): void =>
  useLayout.setState({ activeActivity: id, hideExplorer: false })

export const toggleSidebar = (): void =>
  useLayout.setState(({ hideExplorer }) => ({ hideExplorer: !hideExplorer }))

export const showBottomTab = (id: BottomTabId): void =>
  useLayout.setState({ bottomTab: id, isBottomShown: true })

export const toggleBottom = (): void =>
  useLayout.setState(({ isBottomShown }) => ({ isBottomShown: !isBottomShown }))

export const togglePalette = (mode: 'commands' | 'files'): void =>
  useLayout.setState(({ palette }) => ({ palette: palette === mode ? null : mode }))
