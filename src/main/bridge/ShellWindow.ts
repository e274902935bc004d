import type { EditCommand } from '../../shared/hostApi/desktop'
import type { Unsubscribe } from '../../shared/result'

export type WindowKind = 'main' | 'editor'

/** A window of the program, with the connection to its page. */
export interface ShellWindow {
  readonly id: number
  readonly kind: WindowKind
  readonly isClosed: boolean
  readonly isFullscreen: boolean
  /** Sends an event, named as on `hostApi`, such as "agent.onEvent". Returns false if the page isn't connected. */
  send(event: string, ...values: unknown[]): boolean
  /** Loads another path of the program's page in this window. */
  load(url: string): Promise<void>
  /** Changes the page's address without reloading it. The page reacts to the new address. */
  goTo(url: string): Promise<void>
  /** Runs an editing command on the text field that has the focus. */
  edit(command: EditCommand): Promise<void>
  /** Returns the path of a file that the page holds under this number; null if the browser doesn't provide it. */
  pathOfFile(id: number): Promise<string | null>
  restore(): Promise<void>
  setFullscreen(on: boolean): Promise<void>
  /** With `lasts`, the program's windows also open with this zoom in future. */
  setZoom(level: number, lasts: boolean): Promise<void>
  close(): Promise<void>
  onClosed(listener: () => void): Unsubscribe
  /** Called when the page was closed or reloaded, so that operations which it has started can be stopped. */
  onPageGone(listener: () => void): Unsubscribe
}
