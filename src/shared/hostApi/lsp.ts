import type { Subscribe } from '../result'

/** A language server that the program can start. */
export interface LspServerConfig {
  id: string
  language: string
  /** File extensions in lower case, with the dot. */
  extensions: readonly string[]
  command: string
  /** The npm package that contains the server, if there is one. */
  npmPackage?: string
  args: readonly string[]
  initOptions?: Readonly<Record<string, unknown>>
}

/** A JSON-RPC message. Requests have an id and a method, notifications only a method, and responses only an id. */
export interface LspMessage {
  jsonrpc: '2.0'
  id?: number | string | null
  method?: string
  params?: unknown
  result?: unknown
  error?: { code?: number; message?: string }
}

export interface LspStartResult {
  success: boolean
  /** Empty on failure. */
  sessionId: string
  error?: string
}

export interface LspMessageEvent {
  sessionId: string
  message: LspMessage
}

/** Connects the page's language client to the language servers. */
export interface LspApi {
  configs(): Promise<readonly LspServerConfig[]>
  /**
   * Starts a server, or returns the window's existing session for it, even if that is still starting. Languages of the
   * same server share a session.
   */
  start(language: string, workspaceRoot: string, fileExt?: string): Promise<LspStartResult>
  send(sessionId: string, message: LspMessage): Promise<{ success: boolean }>
  didOpen(sessionId: string, path: string, languageId: string, text: string): Promise<{ success: true }>
  didChange(sessionId: string, path: string, text: string, version: number): Promise<{ success: true }>
  didClose(sessionId: string, path: string): Promise<{ success: true }>
  stop(sessionId: string): Promise<{ success: boolean }>
  stopWorkspace(workspaceRoot: string): Promise<{ success: true }>
  onMessage: Subscribe<[LspMessageEvent]>
  /** A server has exited. The exit code is null when a signal ended it. */
  onExited: Subscribe<[{ sessionId: string; exitCode: number | null }]>
}
