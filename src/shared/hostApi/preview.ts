import type { OperationResult, Subscribe } from '../result'

export interface PreviewApi {
  openExternal(url: string): Promise<OperationResult>
  /** Returns a site's icon as a data URL; empty when it has none. */
  readSiteIcon(url: string): Promise<string>
}

/** A bit mask of the pressed keys: Alt 1, Ctrl 2, Command 4, Shift 8. */
type HeldKeys = number

export type PreviewInput =
  | {
      kind: 'mouse'
      type: 'move' | 'down' | 'up'
      x: number
      y: number
      /** The pressed or released button. */
      button?: 'left' | 'middle' | 'right'
      /** The number of consecutive clicks, such as 2 for a double click. */
      clicks?: number
      held: HeldKeys
    }
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  /** `text` is what the key types; `code` and `keyCode` are those of the page's keyboard event. */
  | {
      kind: 'key'
      type: 'down' | 'up'
      key: string
      code: string
      keyCode: number
      text?: string
      held: HeldKeys
      /** The browser's name of the editing command, for shortcuts that differ between systems. */
      command?: 'selectAll' | 'undo' | 'redo'
    }
  | { kind: 'text'; text: string }
  /** The value for the field whose picker was opened last. */
  | { kind: 'choice'; value: string }

/** A date, time or colour field. The browser's own picker isn't part of the streamed picture, so the page shows one. */
export interface PreviewPicker extends Record<'type' | 'value' | 'min' | 'max' | 'step', string> {
  x: number
  y: number
  width: number
  height: number
}

/** What a page wants to do that needs the user's own clipboard or printer. */
export type PageRequest = { kind: 'copy'; text: string } | { kind: 'print' }

/** `saved` carries the path of a downloaded file, `unsaved` the name of one that couldn't be saved. */
export type PageAction = PageRequest | { kind: 'saved'; path: string } | { kind: 'unsaved'; name: string }

export interface PreviewSize {
  width: number
  height: number
  /** Device pixels for each CSS pixel. */
  scale?: number
}

/**
 * A separate browser for the chat's side panel, whose picture is streamed to the page. It shows web addresses, and
 * local web pages by their path.
 */
export interface PreviewBrowserApi {
  /**
   * Opens an address. A local page may only read other files when it is inside `workFolder`, the conversation's folder.
   */
  open(address: string, size: PreviewSize, workFolder?: string): Promise<OperationResult>
  /** Returns the address of a development server that runs in a folder and serves a web page. */
  findServer(folder: string): Promise<string | undefined>
  navigate(address: string, workFolder?: string): Promise<OperationResult>
  back(): Promise<void>
  forward(): Promise<void>
  reload(): Promise<void>
  /** Sends an input event. Returns the field whose picker was opened by it. */
  input(input: PreviewInput): Promise<PreviewPicker | undefined>
  /** Returns the selected text. */
  selectedText(): Promise<string>
  resize(size: PreviewSize): Promise<void>
  close(): Promise<void>
  /** `image` is a JPEG file in base64. */
  onFrame: Subscribe<[{ image: string }]>
  /** Called when the page copies a text, wants to print, or has offered a file after a click. */
  onAction: Subscribe<[PageAction]>
  onState: Subscribe<[{ address: string; canGoBack: boolean; canGoForward: boolean }]>
}
