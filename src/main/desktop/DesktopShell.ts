import type { DrawnMenuEntry } from '../../shared/hostApi/desktop'
import type { ShellWindow, WindowKind } from '../bridge/ShellWindow'
import type { Unsubscribe } from '../../shared/result'

/** All native functions of a desktop. A function that the system doesn't support reports that in its result. */
export interface DesktopShell {
  /** Resolves once a page has been drawn. */
  pageShown: Promise<void>
  /** Prepares for the first window, so that its browser starts immediately, before other modules are loaded. */
  prepare(): Promise<void>
  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** In order of creation. */
  windows(): ShellWindow[]
  mainWindow(): ShellWindow | undefined
  focusedWindow(): ShellWindow | undefined
  /** Whether the window is a tab in a browser that the user has opened, because the program couldn't open a window. */
  isInTab(): boolean
  setMenu(window: ShellWindow, template: MenuTemplate): void

  /** All dialogs return null if they are cancelled or no window is connected. */
  chooseFile(options: FileDialogOptions): Promise<string | null>
  chooseFolder(options: FileDialogOptions): Promise<string | null>
  chooseSavePath(options: FileDialogOptions): Promise<string | null>
  messageBox(options: { text: string; detail?: string; buttons: string[] }): Promise<number | null>
  askForText(options: { text: string; detail?: string; initial: string }): Promise<string | null>

  openAddress(url: string): Promise<void>
  openPath(path: string): Promise<void>
  revealPath(path: string): Promise<void>
  /**
   * Returns an address at which one of the user's web pages can be loaded. The page can show files beside it, and
   * also read them if it is in `workFolder`.
   */
  offerSite(page: string, workFolder?: string): string

  /** Sets the proxy for the pages and the main process. An empty text means a direct connection. */
  setProxy(rules: string): Promise<boolean>

  loginItem: { get(): Promise<boolean>; set(enabled: boolean): Promise<void> }
  /** While a task is running, the display stays on and the last window stays open. */
  setTaskRunning(on: boolean): void
  /** Called when the user wants to close the last window while a task is running. */
  onLastHeldOpen(listener: () => void): Unsubscribe

  /** Called once, when the last window was closed or the browser has ended. */
  onAllClosed(listener: () => void): Unsubscribe
  close(): Promise<void>
}

export interface WindowOptions {
  kind: WindowKind
  /** Path and query on the program's own page, such as "/?mode=editor". */
  url: string
  width: number
  height: number
  minWidth: number
  minHeight: number
  isMinimised?: boolean
}

export interface FileDialogOptions {
  title: string
  buttonLabel?: string
  message?: string
  defaultPath?: string
  filters?: { name: string; extensions: string[] }[]
  canCreate?: boolean
  /** Aborting it closes the dialog as if the user had cancelled it. */
  signal?: AbortSignal
}

export type MenuTemplate = { label: string; items: MenuItem[] }[]

export type MenuItem = 'separator' | MenuEntry

export interface MenuEntry extends Omit<DrawnMenuEntry, 'id' | 'items'> {
  items?: MenuItem[]
  action?: () => unknown
}
