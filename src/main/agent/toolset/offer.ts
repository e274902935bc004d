/*
 * Decides by category whether a tool is offered: qa has a fixed set, work categories respect
 * reservations, and others get everything.
 */
import { QUESTION_TOOLS, RESERVED_TOOLS } from '../../tools/registry/toolNames'

const workCategories = new Set(['doc-gen', 'code-task', 'tool-task'])

export function isOfferedIn(category: string, toolName: string): boolean {
  if (category === 'qa') return QUESTION_TOOLS.has(toolName)
  if (!workCategories.has(category)) return true
  return RESERVED_TOOLS[toolName]?.includes(category) ?? true
}
