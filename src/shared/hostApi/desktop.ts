import type { Subscribe } from '../result'

/** Desktop elements that the page draws for the main process: file dialogs, message boxes and the menu bar. */
export interface DesktopApi {
  onDialog: Subscribe<[DialogRequest]>
  /** Returns the dialogs that still wait for an answer, for a page that was reloaded. */
  getDialogs(): Promise<DialogRequest[]>
  /** The main process closed the dialog before it was answered. */
  onDialogWithdrawn: Subscribe<[{ id: number }]>
  answerDialog(id: number, answer: string | number | null): Promise<void>
  listFolder(path: string): Promise<FolderListing>
  createFolder(parent: string, name: string): Promise<{ path: string } | { error: string }>
  onMenu: Subscribe<[DrawnMenu[]]>
  getMenu(): Promise<DrawnMenu[]>
  chooseMenuItem(id: number): Promise<void>
  edit(command: EditCommand): Promise<void>
  /** Returns the path of a file that the page has put into `__quorvelFiles`. Browsers don't tell a page the path. */
  pathOfFile(id: number): Promise<string | null>
  /**
   * Returns the address of an empty page into which a document can be written. The document can show files that lie
   * beside `path`, and may also read them when `path` is inside `workFolder`.
   */
  previewAddressOf(path: string, workFolder?: string): Promise<string>
  onTaskState: Subscribe<[TaskState]>
  taskState(): Promise<TaskState>
  /** Reports that the page has been drawn. The program then loads what would have delayed that. */
  pageIsShown(): Promise<void>
  /** Received only by a tab in a browser that the program didn't start. */
  onTabTask: Subscribe<[TabTask]>
}

export interface TaskState {
  /** The display is kept on while a task is running. */
  isRunning: boolean
  /** Closing this window ends the program and its running task. */
  isLastWindow: boolean
}

/** Something that a tab in the user's own browser has to do itself. */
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
  /** Shortcuts to the home folder, documents, drives and so on. */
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
  /** The keyboard shortcut, such as "CmdOrCtrl+Shift+F". */
  keys?: string
  /** The shortcut is only displayed. The code editor handles it itself, and elsewhere it has another meaning. */
  keysPass?: boolean
  disabled?: boolean
  /** Set for entries that can be switched on and off. */
  isChecked?: boolean
  items?: DrawnMenuItem[]
  /** The editing command that this entry runs in the focused text field. */
  edit?: EditCommand
  /**
   * A command that the page runs itself, without a round trip, so that typing can go on at once in whatever the command
   * opens.
   */
  command?: string
}

/** A command of the focused text field. */
export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'
