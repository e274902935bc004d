import { create } from 'zustand'

export type SideViewId = 'explorer' | 'search' | 'scm' | 'run' | 'extensions'
export type BottomTabId = 'problems' | 'output' | 'debug-console' | 'terminal' | 'ports' | 'webview'

/** The list that the open palette shows first; null while it is closed. */
export type PaletteMode = 'commands' | 'files' | 'symbols' | null

interface Layout {
  /** The side bar's view, kept while the side bar is hidden. */
  activeActivity: SideViewId
  hideExplorer: boolean
  isBottomShown: boolean
  bottomTab: BottomTabId
  palette: PaletteMode
}

/** Which parts of the editor page are visible. Not stored between sessions. */
export const useLayout = create<Layout>()(() => ({
  activeActivity: 'explorer',
  hideExplorer: false,
  isBottomShown: true,
  bottomTab: 'terminal',
  palette: null,
}))

/** Returns the side bar's view; null while the side bar is hidden. */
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

export const togglePalette = (mode: PaletteMode): void =>
  useLayout.setState(({ palette }) => ({ palette: palette === mode ? null : mode }))
