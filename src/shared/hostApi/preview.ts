import type { OperationResult, Subscribe } from '../result'

export interface PreviewApi {
  openExternal(url: string): Promise<OperationResult>
  /** The icon as an address that holds all of it; an empty one when there is none. */
  readSiteIcon(url: string): Promise<string>
}

/** Alt is 1, Ctrl 2, Command 4, Shift 8; those that are held are added. */
type HeldKeys = number

export type PreviewInput =
  | {
      kind: 'mouse'
      type: 'move' | 'down' | 'up'
      x: number
      y: number
      /** The one that is or was held. */
      button?: 'left' | 'middle' | 'right'
      /** How many clicks have followed each other. */
      clicks?: number
      held: HeldKeys
    }
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  /** `text` is what the key writes; `code` and `keyCode` are those of the page's own event. */
  | {
      kind: 'key'
      type: 'down' | 'up'
      key: string
      code: string
      keyCode: number
      text?: string
      held: HeldKeys
      /** What the key does to a text, in the browser's words, where that differs between systems. */
      command?: 'selectAll' | 'undo' | 'redo'
    }
  | { kind: 'text'; text: string }
  /** For the field whose picker was pressed last. */
  | { kind: 'choice'; value: string }

/** A field of the page whose value is chosen in a window that its picture lacks: a day, a time or a colour. */
export interface PreviewPicker extends Record<'type' | 'value' | 'min' | 'max' | 'step', string> {
  x: number
  y: number
  width: number
  height: number
}

export interface PreviewSize {
  width: number
  height: number
  /** Pixels of the screen in each of the page's. */
  scale?: number
}

/**
 * A browser of its own behind the chat's side panel; its picture is streamed to the page. It shows addresses of the web,
 * and web pages that lie on this machine under their path.
 */
export interface PreviewBrowserApi {
  /** Only a page in `workFolder`, the conversation's, may read other files beside it. */
  open(address: string, size: PreviewSize, workFolder?: string): Promise<OperationResult>
  /** The address of a development server that runs in a folder and shows a page. */
  findServer(folder: string): Promise<string | undefined>
  navigate(address: string, workFolder?: string): Promise<OperationResult>
  back(): Promise<void>
  forward(): Promise<void>
  reload(): Promise<void>
  /** Answers the picker that this has pressed. */
  input(input: PreviewInput): Promise<PreviewPicker | undefined>
  /** What is marked in the page. */
  selectedText(): Promise<string>
  resize(size: PreviewSize): Promise<void>
  close(): Promise<void>
  /** `image` is a JPEG in base64. */
  onFrame: Subscribe<[{ image: string }]>
  onState: Subscribe<[{ address: string; canGoBack: boolean; canGoForward: boolean }]>
}
