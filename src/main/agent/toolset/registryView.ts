import type { ToolRegistry } from '../../tools/registry/ToolRegistry'
import type { BaseTool } from '../../tools/registry/BaseTool'
import { ALWAYS_OFFERED_TOOLS, TOOL_ALIASES_IN_AGENTS } from '../../tools/registry/toolNames'
import type { ToolArgs, ToolResult } from '../../tools/registry/types'

/** The part of the tool registry that a task uses. */
export type TaskToolRegistry = Pick<
  ToolRegistry,
  'getTool' | 'getToolDefinitions' | 'normalizeArgs' | 'checkArgs' | 'executeTool'
>

interface TaskToolOptions {
  /** The names of the tools that the task may use; all tools if empty. */
  enabledTools?: string[]
  /** Whether the task's model accepts images. */
  acceptsImages?: boolean
  /** Called with each complete result, before it is shortened for the model. */
  onResult?: (tool: BaseTool, args: ToolArgs, result: ToolResult) => void
}

/**
 * Returns a view of the registry with only the tools that the task may use. Other tools are also refused when called,
 * because a model can write calls of any tool into its text.
 */
export function taskToolRegistry(
  registry: TaskToolRegistry,
  options: TaskToolOptions = {},
): TaskToolRegistry {
  const enabled = new Set(
    options.enabledTools?.flatMap((name) => [name, TOOL_ALIASES_IN_AGENTS[name] ?? name]),
  )
  const isAllowed = ({ name }: { name: string }) =>
    (enabled.size === 0 || enabled.has(name) || ALWAYS_OFFERED_TOOLS.has(name)) &&
    (options.acceptsImages !== false || !registry.getTool(name)?.needsVision)
  const isOffered = (tool: { name: string }) =>
    isAllowed(tool) && (enabled.size > 0 || !registry.getTool(tool.name)?.isOptIn)
  const getToolDefinitions = () => registry.getToolDefinitions().filter(isOffered)

  return {
    getToolDefinitions,
    getTool: (name) => (isAllowed({ name }) ? registry.getTool(name) : undefined),
    normalizeArgs: (name, args) => registry.normalizeArgs(name, args),
    checkArgs: (name, args) => registry.checkArgs(name, args),
    async executeTool(name, args, context) {
      const tool = registry.getTool(name)
      if (!tool?.enabled || !isAllowed(tool)) {
        const reason = tool ? '不可用' : '不存在'
        const offered = getToolDefinitions().map((tool) => tool.name)
        throw new Error(`工具 "${name}" ${reason}。可用的工具：${offered.join('、')}`)
      }
      const normalized = registry.normalizeArgs(name, args)
      const result = await registry.executeTool(name, normalized, context)
      options.onResult?.(tool, normalized, result)
      return result
    },
  }
}
