import type { DrawnMenuEntry } from '../../shared/hostApi/desktop'
import type { ShellWindow, WindowKind } from '../bridge/ShellWindow'
import type { Unsubscribe } from '../../shared/result'

/** All that is native on a desktop. What a system can't do answers so. */
export interface DesktopShell {
  /** Settles once a page has been drawn. */
  pageShown: Promise<void>
  /** After this the first window starts its browser at once, before anything else is loaded. */
  prepare(): Promise<void>
  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** In order of creation. */
  windows(): ShellWindow[]
  mainWindow(): ShellWindow | undefined
  focusedWindow(): ShellWindow | undefined
  /** Whether the window is a tab in a browser that the user has opened, because the program could open none. */
  isInTab(): boolean
  setMenu(window: ShellWindow, template: MenuTemplate): void

  /** Each answers null when cancelled or when no window is connected. */
  chooseFile(options: FileDialogOptions): Promise<string | null>
  chooseFolder(options: FileDialogOptions): Promise<string | null>
  chooseSavePath(options: FileDialogOptions): Promise<string | null>
  messageBox(options: { text: string; detail?: string; buttons: string[] }): Promise<number | null>
  askForText(options: { text: string; detail?: string; initial: string }): Promise<string | null>

  openAddress(url: string): Promise<void>
  openPath(path: string): Promise<void>
  revealPath(path: string): Promise<void>
  /**
   * An address at which a web page of the user's can be loaded. It shows what lies beside it, and may read that too where
   * it lies in `workFolder`.
   */
  offerSite(page: string, workFolder?: string): string

  /** Proxy rules for the pages and for the main process; an empty text means a direct connection. */
  setProxy(rules: string): Promise<boolean>

  loginItem: { get(): Promise<boolean>; set(enabled: boolean): Promise<void> }
  /** Keeps the display on, and the last window open. */
  setTaskRunning(on: boolean): void
  /** Fires when the user wants to close the last window while a task is running. */
  onLastHeldOpen(listener: () => void): Unsubscribe

  /** Fires once, when the last window has closed or the browser is gone. */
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
  /** Closes the dialog, which then counts as cancelled. */
  signal?: AbortSignal
}

export type MenuTemplate = { label: string; items: MenuItem[] }[]

export type MenuItem = 'separator' | MenuEntry

export interface MenuEntry extends Omit<DrawnMenuEntry, 'id' | 'items'> {
  items?: MenuItem[]
  action?: () => unknown
}
