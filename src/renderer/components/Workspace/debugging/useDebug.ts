import { create } from 'zustand'
import type { DebugCallFrame, DebugVariable, LaunchConfig } from '../../../../shared/hostApi/debug'

export interface EditorBreakpoint {
  filePath: string
  line: number
  /** Whether the program that is debugged has loaded code for it; undefined while there is none. */
  isBound?: boolean
}

interface Debugging {
  /** "starting" until the program runs; "idle" while there is none. */
  state: 'idle' | 'starting' | 'running' | 'paused'
  /** The program that this page has started; another window's is its own. */
  sessionId: string | null
  config: LaunchConfig | null
  /** Which was open when it started: a restart runs the same one. */
  file?: string
  breakpoints: EditorBreakpoint[]
  /** Expressions whose values are shown at each pause. */
  watches: string[]
  /** Of a pause, the innermost first. */
  callStack: DebugCallFrame[]
  /** The frame that is looked at. */
  frameId: string | null
  variables: DebugVariable[]
}

/** One debugged program a page, whichever view is shown. */
export const useDebug = create<Debugging>()(() => ({
  state: 'idle',
  sessionId: null,
  config: null,
  breakpoints: [],
  watches: [],
  callStack: [],
  frameId: null,
  variables: [],
}))

export const useIsDebugging = (): boolean => useDebug(({ state }) => state !== 'idle')
