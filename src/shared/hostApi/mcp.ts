import type { Subscribe } from '../result'

export interface McpServerStatus {
  name: string
  /** False when it could not be started or reached. */
  enabled: boolean
  /** How many tools it offers. */
  tools: number
  /** Why it could not be. */
  error?: string
}

export interface McpReload {
  servers: McpServerStatus[]
  toolCount: number
  /** Why the configuration could not be read; the servers go on as they were. */
  error?: string
}

/** The MCP servers that the user has configured, with whose tools the agent works. */
export interface McpApi {
  /** Reads the configuration again and starts every server anew. */
  reload(): Promise<McpReload & { success: boolean }>
  status(): Promise<{ configPath: string; servers: McpServerStatus[]; tools: string[]; error?: string }>
  /** Also after a change of the file, and when one can't be reached at the start of the program. */
  onReloaded: Subscribe<[McpReload]>
}
