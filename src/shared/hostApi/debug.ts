import type { AnswerWith, Subscribe } from '../result'

/** How a program is started; stored in the folder's `.vscode/launch.json`, where it may have members of its own. */
export interface LaunchConfig {
  name: string
  /** Another type is another program's: it can't be started here. */
  type: 'node' | 'python' | 'shell' | 'custom' | (string & {})
  program?: string
  args?: string[]
  /** The workspace folder when it is missing. */
  cwd?: string
  env?: Record<string, string>
  /** The whole line, for "shell" and "custom". */
  command?: string
  /** Of a Node program: it is debugged, not only run. */
  inspect?: boolean
  inspectPort?: number
}

/** Lines and columns count from 1. */
export interface DebugCallFrame {
  id: string
  name: string
  source: { name: string; path: string }
  line: number
  column: number
}

export interface DebugVariable {
  name: string
  value: string
  type: string
}

export interface BreakpointLine {
  line: number
  condition?: string
}

export interface DebugBreakpoint extends BreakpointLine {
  id: string
  filePath: string
  column?: number
  /** False: no code stands there. */
  enabled: boolean
  /** The program has loaded code for it. It may do so later, or never, when the code that runs is another file's. */
  isBound: boolean
}

export interface PauseData {
  reason: string
  /** None: the program is idle, and waits for its next event. */
  callFrames: DebugCallFrame[]
}

export type DebugState =
  { state: 'running' } | ({ state: 'paused' } & PauseData) | { state: 'stopped'; exitCode: number }

export type DebugStateEvent = { sessionId: string } & DebugState

export interface DebugOutputEvent {
  sessionId: string
  /** With its own line ends. */
  text: string
  type: 'stdout' | 'stderr' | 'system'
}

/** What can be asked of a paused program is answered with nothing, or false, by one that isn't debugged. */
export interface DebugApi {
  /**
   * Answers once the program runs, and its debugger is connected if it has one. `currentFile` is what `${file}` and the
   * like mean in the configuration.
   */
  start(
    folder: string,
    config: LaunchConfig,
    currentFile?: string,
  ): Promise<AnswerWith<{ sessionId: string; pid: number }>>
  /** Answers once it has ended; false when there is no such session. */
  stop(sessionId: string): Promise<{ success: boolean }>
  /** The page has taken so many characters of the output. The program pauses while too many wait. */
  acknowledge(sessionId: string, length: number): Promise<void>
  continue(sessionId: string): Promise<boolean>
  /** Wherever it is. */
  pause(sessionId: string): Promise<boolean>
  stepOver(sessionId: string): Promise<boolean>
  stepInto(sessionId: string): Promise<boolean>
  stepOut(sessionId: string): Promise<boolean>
  /** All of a file, in place of those it had. */
  setBreakpoints(sessionId: string, filePath: string, lines: BreakpointLine[]): Promise<DebugBreakpoint[]>
  getVariables(sessionId: string, frameId: string): Promise<DebugVariable[]>
  evaluate(sessionId: string, frameId: string, expression: string): Promise<string | null>
  /** Null while it runs. */
  getPauseData(sessionId: string): Promise<PauseData | null>
  /** Null: there is none. An error: it can't be read. */
  readLaunchConfig(folder: string): Promise<{ configurations: LaunchConfig[] } | { error: string } | null>
  /** Leaves all else that the file holds as it is, and makes it if need be. Answers its path. */
  addLaunchConfigs(folder: string, configs: LaunchConfig[]): Promise<AnswerWith<{ path: string }>>
  /** What the folder offers to run. */
  generateBuiltin(folder: string, currentFile?: string): Promise<LaunchConfig[]>
  onStateChange: Subscribe<[DebugStateEvent]>
  /** Code for a breakpoint was loaded after it was set; `line` is the one that was asked for. */
  onBreakpointBound: Subscribe<[{ sessionId: string; filePath: string; line: number }]>
  onOutput: Subscribe<[DebugOutputEvent]>
}
