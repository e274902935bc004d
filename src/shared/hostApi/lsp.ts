import type { Subscribe } from '../result'

/** A language server that the program knows how to start. */
export interface LspServerConfig {
  id: string
  language: string
  /** Lower case, each with its dot. */
  extensions: readonly string[]
  command: string
  /** That brings it, where one does. */
  npmPackage?: string
  args: readonly string[]
  initOptions?: Readonly<Record<string, unknown>>
}

/** A JSON-RPC message: a request has id and method, a notification a method alone, a reply an id alone. */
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

/** The page's own language client talks to the servers through this. */
export interface LspApi {
  configs(): Promise<readonly LspServerConfig[]>
  /** Languages of one server share a session, as do calls that come while it starts. Each window has its own. */
  start(language: string, workspaceRoot: string, fileExt?: string): Promise<LspStartResult>
  send(sessionId: string, message: LspMessage): Promise<{ success: boolean }>
  didOpen(sessionId: string, path: string, languageId: string, text: string): Promise<{ success: true }>
  didChange(sessionId: string, path: string, text: string, version: number): Promise<{ success: true }>
  didClose(sessionId: string, path: string): Promise<{ success: true }>
  stop(sessionId: string): Promise<{ success: boolean }>
  stopWorkspace(workspaceRoot: string): Promise<{ success: true }>
  onMessage: Subscribe<[LspMessageEvent]>
  /** A server has ended; without an exit code a signal did it. */
  onExited: Subscribe<[{ sessionId: string; exitCode: number | null }]>
}
