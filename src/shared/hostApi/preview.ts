import type { OperationResult, Subscribe } from '../result'

export interface PreviewApi {
  openExternal(url: string): Promise<OperationResult>
  /** The icon as an address that holds all of it; an empty one when there is none. */
  readSiteIcon(url: string): Promise<string>
}

export type PreviewInput =
  | {
      kind: 'mouse'
      type: 'move' | 'down' | 'up'
      x: number
      y: number
      button?: 'left' | 'middle' | 'right'
    }
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  | { kind: 'key'; type: 'down' | 'up'; key: string }
  | { kind: 'text'; text: string }

/** A browser of its own behind the chat's side panel; its picture is streamed to the page. */
export interface PreviewBrowserApi {
  open(url: string, size: { width: number; height: number }): Promise<OperationResult>
  navigate(url: string): Promise<OperationResult>
  back(): Promise<void>
  forward(): Promise<void>
  reload(): Promise<void>
  input(input: PreviewInput): Promise<void>
  resize(size: { width: number; height: number }): Promise<void>
  close(): Promise<void>
  /** `image` is a JPEG in base64. */
  onFrame: Subscribe<[{ image: string }]>
  onState: Subscribe<[{ url: string; canGoBack: boolean; canGoForward: boolean }]>
}
