import { create } from 'zustand'
import type { DebugCallFrame, DebugVariable, LaunchConfig } from '../../../../shared/hostApi/debug'

export interface EditorBreakpoint {
  filePath: string
  line: number
  /** Whether the running program has loaded code for this line; undefined while no program runs. */
  isBound?: boolean
}

interface Debugging {
  /** "starting" until the program runs; "idle" when there is none. */
  state: 'idle' | 'starting' | 'running' | 'paused'
  /** The debug session that this window has started. Other windows have their own. */
  sessionId: string | null
  config: LaunchConfig | null
  /** The file that was active at the start. A restart uses it again. */
  file?: string
  breakpoints: EditorBreakpoint[]
  /** Expressions that are evaluated at each pause. */
  watches: string[]
  /** The frames of the current pause, the innermost first. */
  callStack: DebugCallFrame[]
  /** The selected stack frame. */
  frameId: string | null
  variables: DebugVariable[]
}

/** The state of the debugger. Each window debugs one program at a time. */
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
