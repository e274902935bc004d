import type { Subscribe } from '../result'

interface StartedTerminal {
  id: number
  /** The shell's name, such as "bash". */
  shell: string
  cols: number
  rows: number
}

/**
 * Terminals that run the user's shell. Each belongs to the page that created it: only that page receives its output,
 * and it ends with the page. Operations return false when the terminal no longer exists.
 */
export interface PtyApi {
  /** Starts a shell; by default the user's own one, in the home folder. */
  create(cwd?: string, shell?: string, args?: string[]): Promise<StartedTerminal>
  write(id: number, data: string): Promise<boolean>
  resize(id: number, cols: number, rows: number): Promise<boolean>
  dispose(id: number): Promise<boolean>
  /** Reports how many characters of output the page has drawn. The shell is paused while too many are pending. */
  acknowledge(id: number, length: number): Promise<boolean>
  /** Returns whether the shell is waiting for a command in this folder. */
  isReadyIn(id: number, folder: string): Promise<boolean>
  onData: Subscribe<[{ id: number; data: string }]>
  onExit: Subscribe<[{ id: number; exitCode: number }]>
}

export interface SystemApi {
  getInfo(): Promise<{ username: string; hostname: string }>
}
