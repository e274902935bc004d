import type { ResultWith, Subscribe } from '../result'

/** A launch configuration, as stored in the folder's `.vscode/launch.json`, whose entries may have further fields. */
export interface LaunchConfig {
  name: string
  /** Other types belong to other programs, and can't be started here. */
  type: 'node' | 'python' | 'shell' | 'custom' | (string & {})
  program?: string
  args?: string[]
  /** Defaults to the workspace folder. */
  cwd?: string
  env?: Record<string, string>
  /** The complete command line, for "shell" and "custom". */
  command?: string
  /** Node programs only: attaches the debugger. */
  inspect?: boolean
  inspectPort?: number
  /** A task of another editor, such as a build. This program doesn't run it. */
  preLaunchTask?: string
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
  /** False when there is no code at this line. */
  enabled: boolean
  /**
   * The program has loaded code for this line. That may happen later, or never, if the code that runs comes from
   * another file.
   */
  isBound: boolean
}

export interface PauseData {
  reason: string
  /** Empty when the program is idle and waits for its next event. */
  callFrames: DebugCallFrame[]
}

export type DebugState =
  { state: 'running' } | ({ state: 'paused' } & PauseData) | { state: 'stopped'; exitCode: number }

export type DebugStateEvent = { sessionId: string } & DebugState

export interface DebugOutputEvent {
  sessionId: string
  /** The text keeps its original line breaks. */
  text: string
  type: 'stdout' | 'stderr' | 'system'
}

/**
 * Programs that are started from the editor. Without a debugger, the debugging operations return false or an empty
 * result.
 */
export interface DebugApi {
  /**
   * Resolves when the program is running and its debugger, if any, is connected. `currentFile` replaces `${file}` and
   * similar variables in the configuration.
   */
  start(
    folder: string,
    config: LaunchConfig,
    currentFile?: string,
  ): Promise<ResultWith<{ sessionId: string; pid: number }>>
  /** Resolves when the program has ended. `success` is false when there is no such session. */
  stop(sessionId: string): Promise<{ success: boolean }>
  /** Reports how many characters of output the page has processed. The program is paused while too many are pending. */
  acknowledge(sessionId: string, length: number): Promise<void>
  continue(sessionId: string): Promise<boolean>
  /** Pauses the program at its current statement. */
  pause(sessionId: string): Promise<boolean>
  stepOver(sessionId: string): Promise<boolean>
  stepInto(sessionId: string): Promise<boolean>
  stepOut(sessionId: string): Promise<boolean>
  /** Replaces all breakpoints of a file. */
  setBreakpoints(sessionId: string, filePath: string, lines: BreakpointLine[]): Promise<DebugBreakpoint[]>
  getVariables(sessionId: string, frameId: string): Promise<DebugVariable[]>
  evaluate(sessionId: string, frameId: string, expression: string): Promise<string | null>
  /** Returns null while the program is running. */
  getPauseData(sessionId: string): Promise<PauseData | null>
  /** Returns null when the file doesn't exist, and an error when it can't be read. */
  readLaunchConfig(folder: string): Promise<{ configurations: LaunchConfig[] } | { error: string } | null>
  /** Adds configurations and leaves the rest of the file unchanged. Creates the file if necessary. Returns its path. */
  addLaunchConfigs(folder: string, configs: LaunchConfig[]): Promise<ResultWith<{ path: string }>>
  /** Returns configurations for the programs that were found in the folder. */
  generateBuiltin(folder: string, currentFile?: string): Promise<LaunchConfig[]>
  onStateChange: Subscribe<[DebugStateEvent]>
  /** The program has loaded code for a breakpoint that was set earlier. `line` is the requested line. */
  onBreakpointBound: Subscribe<[{ sessionId: string; filePath: string; line: number }]>
  onOutput: Subscribe<[DebugOutputEvent]>
}
