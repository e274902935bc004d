/*
 * Lets a caller list the tools, run one by name with its arguments, and ask for a tool's security
 * level.
 */
import type { OperationResult } from '../result'
import type { SecurityLevel, ToolListEntry } from '../tools'

export interface ToolsApi {
  list(): Promise<OperationResult<ToolListEntry[]>>
  execute(request: {
    name: string
    args: Record<string, unknown>
    context?: Record<string, unknown>
  }): Promise<OperationResult<unknown>>
  getSecurityLevel(name: string): Promise<OperationResult<SecurityLevel>>
}
