import type { Subscribe } from '../result'

/** What the page's end of the bridge draws for the desktop: file dialogs, message boxes and the menu bar. */
export interface DesktopApi {
  onDialog: Subscribe<[DialogRequest]>
  /** What still waits for an answer, for a page that was loaded again. */
  getDialogs(): Promise<DialogRequest[]>
  /** The dialog was withdrawn before it was answered. */
  onDialogWithdrawn: Subscribe<[{ id: number }]>
  answerDialog(id: number, answer: string | number | null): Promise<void>
  listFolder(path: string): Promise<FolderListing>
  createFolder(parent: string, name: string): Promise<{ path: string } | { error: string }>
  onMenu: Subscribe<[DrawnMenu[]]>
  getMenu(): Promise<DrawnMenu[]>
  chooseMenuItem(id: number): Promise<void>
  edit(command: EditCommand): Promise<void>
  /** Of one that the page holds ready in `__quorvelFiles`: no page is told by the browser. */
  pathOfFile(id: number): Promise<string | null>
  /**
   * Of an empty page that takes a document, which then shows what lies beside this file. It may read that, too, where
   * the file lies in the folder that is worked in.
   */
  previewAddressOf(path: string, workFolder?: string): Promise<string>
  onTaskState: Subscribe<[TaskState]>
  taskState(): Promise<TaskState>
  /** Tells that the page has been drawn, so that the program may load what would have slowed that down. */
  pageIsShown(): Promise<void>
  /** Comes only to a tab of a browser that the program didn't start. */
  onTabTask: Subscribe<[TabTask]>
}

export interface TaskState {
  /** The display stays on meanwhile. */
  isRunning: boolean
  /** Closing this window ends the program, and the task with it. */
  isLastWindow: boolean
}

/** What such a tab must do itself. */
export type TabTask =
  | { kind: 'zoom'; factor: number }
  | { kind: 'fullscreen'; on: boolean }
  | { kind: 'edit'; command: EditCommand }
  | { kind: 'open'; address: string }

export type DialogRequest = { id: number; title: string; message?: string } & (
  | { kind: 'message'; detail?: string; buttons: string[] }
  | { kind: 'text'; detail?: string; initial: string }
  | {
      kind: 'file' | 'folder' | 'save'
      buttonLabel: string
      startFolder: string
      fileName: string
      filters: { name: string; extensions: string[] }[]
      canCreate: boolean
    }
)

export interface FolderListing {
  path: string
  parent: string | null
  entries: { name: string; path: string; isFolder: boolean }[]
  /** Home, documents, drives and the like. */
  places: { name: string; path: string }[]
  error?: string
}

export interface DrawnMenu {
  label: string
  items: DrawnMenuItem[]
}

export type DrawnMenuItem = 'separator' | DrawnMenuEntry

export interface DrawnMenuEntry {
  id: number
  label: string
  /** Such as "CmdOrCtrl+Shift+F". */
  keys?: string
  /** They only stand there: the code widget serves them itself, and elsewhere they mean something else. */
  keysPass?: boolean
  disabled?: boolean
  /** Of an entry that is switched on and off. */
  isChecked?: boolean
  items?: DrawnMenuItem[]
  /** An editing command of the focused text field, in place of an action. */
  edit?: EditCommand
  /** In place of an action: what the page does itself, at once. Whoever types on means what opens by it. */
  command?: string
}

/** A command of the focused text field. */
export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'
