import type { ToolRegistry } from '../registry/ToolRegistry'
import type { MCPServerManager } from './MCPServerManager'
import { MCPToolWrapper } from './MCPToolWrapper'

/** Names under which the agent knows what many servers offer under others. */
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
 * Offers the agent the tools that the servers have now, and none of those before. A name that is taken stays with
 * whoever has it: our own tools, plugins, earlier servers.
 */
export function bridgeMCPTools(manager: MCPServerManager, registry: ToolRegistry): void {
  for (const { name } of registry.listTools())
    if (registry.getTool(name) instanceof MCPToolWrapper) registry.unregisterTool(name)
  for (const tool of manager.getAllTools())
    for (const name of [tool.name, MCP_TOOL_ALIASES.get(tool.name)])
      if (name && !registry.getTool(name)) registry.registerTool(new MCPToolWrapper(manager, tool, name))
}
