import type { ToolRegistry } from '../registry/ToolRegistry'
import type { MCPServerManager } from './MCPServerManager'
import { MCPToolWrapper } from './MCPToolWrapper'

/** Common names of MCP tools, and the names of the agent's tools that do the same. */
const MCP_TOOL_ALIASES: ReadonlyMap<string, string> = new Map([
  ['read_file', 'file-read'],
  ['write_file', 'file-write'],
  ['list_directory', 'file-list'],
  ['directory_tree', 'file-list-tree'],
  ['search_files', 'file-search'],
  ['web_fetch', 'web-browse'],
  ['execute_code', 'code-exec'],
])

/**
 * Replaces the registered MCP tools by those that the servers currently offer. A name that is already used by a
 * built-in tool, plugin or earlier server isn't replaced.
 */
export function bridgeMCPTools(manager: MCPServerManager, registry: ToolRegistry): void {
  for (const { name } of registry.listTools())
    if (registry.getTool(name) instanceof MCPToolWrapper) registry.unregisterTool(name)
  for (const tool of manager.getAllTools())
    for (const name of [tool.name, MCP_TOOL_ALIASES.get(tool.name)])
      if (name && !registry.getTool(name)) registry.registerTool(new MCPToolWrapper(manager, tool, name))
}
