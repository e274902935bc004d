import type { Subscribe } from '../result'

export interface McpServerStatus {
  name: string
  /** False when the server could not be started or reached. */
  enabled: boolean
  /** The number of tools that it offers. */
  tools: number
  /** Those of them that can't be used, because an earlier server has tools of the same names. */
  hiddenTools?: string[]
  /** Why the server is not available. */
  error?: string
}

export interface McpReload {
  servers: McpServerStatus[]
  toolCount: number
  /** Why the configuration could not be read. In that case the servers keep running unchanged. */
  error?: string
}

/** The MCP servers that the user has configured. The agent can use their tools. */
export interface McpApi {
  /** Reads the configuration again and restarts every server. */
  reload(): Promise<McpReload & { success: boolean }>
  status(): Promise<{ configPath: string; servers: McpServerStatus[]; tools: string[]; error?: string }>
  /** Also sent when the configuration file has changed, and when a server can't be reached at the program's start. */
  onReloaded: Subscribe<[McpReload]>
}
