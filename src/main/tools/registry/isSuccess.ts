/*
 * Plain text is a success; an object fails by `success: false`, an error or a non-zero exit code.
 */
import type { ToolResult } from './types'

export function isSuccess(result: ToolResult): boolean {
  return typeof result === 'string' || (result.success !== false && !result.error && !result.exitCode)
}
