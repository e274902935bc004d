import type { Subscribe } from '../result'

interface StartedTerminal {
  id: number
  /** Such as "bash". */
  shell: string
  cols: number
  rows: number
}

/**
 * The user's shell in pseudo-terminals. Each belongs to the page that made it, which alone hears it, and ends with it.
 * An id that names no living terminal answers false.
 */
export interface PtyApi {
  /** At home without a folder; the user's own shell, unless another is named. */
  create(cwd?: string, shell?: string, args?: string[]): Promise<StartedTerminal>
  write(id: number, data: string): Promise<boolean>
  resize(id: number, cols: number, rows: number): Promise<boolean>
  dispose(id: number): Promise<boolean>
  /** So many characters of its output have been drawn. The shell pauses while too many wait. */
  acknowledge(id: number, length: number): Promise<boolean>
  /** Whether it waits for a command line, in this folder. */
  isReadyIn(id: number, folder: string): Promise<boolean>
  onData: Subscribe<[{ id: number; data: string }]>
  onExit: Subscribe<[{ id: number; exitCode: number }]>
}

export interface SystemApi {
  getInfo(): Promise<{ username: string; hostname: string }>
}
