import type { EditCommand } from '../../shared/hostApi/desktop'
import type { Unsubscribe } from '../../shared/result'

export type WindowKind = 'main' | 'editor'

/** A window of the program, at whose page the bridge ends. */
export interface ShellWindow {
  readonly id: number
  readonly kind: WindowKind
  readonly isClosed: boolean
  readonly isFullscreen: boolean
  /** `event` is its name on `hostApi`, such as "agent.onEvent". False when the page is not connected. */
  send(event: string, ...values: unknown[]): boolean
  /** Shows another path of the program's page in this window. */
  load(url: string): Promise<void>
  /** The same without loading the page anew: it reads its address again. */
  goTo(url: string): Promise<void>
  focus(): Promise<void>
  /** Acts on the text field that has the focus. */
  edit(command: EditCommand): Promise<void>
  /** Of one that its page holds ready under this number. Null when the browser can't say. */
  pathOfFile(id: number): Promise<string | null>
  restore(): Promise<void>
  setFullscreen(on: boolean): Promise<void>
  /** `lasts`: the program's windows also open in this size. */
  setZoom(level: number, lasts: boolean): Promise<void>
  close(): Promise<void>
  onClosed(listener: () => void): Unsubscribe
  /** The page has ended, with the window or since it was loaded anew: nobody knows any more what it had begun. */
  onPageGone(listener: () => void): Unsubscribe
}
