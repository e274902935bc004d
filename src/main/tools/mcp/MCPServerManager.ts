import type { McpServerStatus } from '../../../shared/hostApi/mcp'
import { messageOf } from '../../../shared/result'
import type { ToolArgs, ToolResultRecord } from '../registry/types'
import type { MCPClient } from './MCPClient'
import { isDisabled, readServerConfigs } from './serverConfig'
import type { ToolDescription } from './toolDescription'

/** A server's tool that the agent can use. */
export interface OfferedTool extends ToolDescription {
  serverName: string
  /** Later servers with a tool of the same name, which can't be used. */
  sameNameAt: string[]
}

interface McpServer {
  name: string
  client: MCPClient
  tools: ToolDescription[]
  /** False if the user has disabled the server or if connecting has failed. */
  enabled: boolean
  /** The reason why connecting failed. */
  error?: string
}

/** Manages the configured MCP servers, in the order of the configuration file. */
export class MCPServerManager {
  private servers: McpServer[] = []
  private latestLoad = 0

  /** `onToolsChanged` is called whenever the available tools change. */
  constructor(private readonly onToolsChanged: () => void) {}

  /**
   * Replaces all servers by those in the configuration file, including servers that are still connecting. Servers
   * connect in parallel, so that one without a response doesn't delay others. If the file can't be read, throws and
   * keeps the current servers.
   */
  async reloadFromConfig(path: string): Promise<void> {
    const configs = readServerConfigs(path)
    const load = ++this.latestLoad
    const servers = await Promise.all(configs.map(createServer))
    if (load !== this.latestLoad) return // a newer load has started
    await this.replaceServers(servers)
    if (load !== this.latestLoad) return
    await Promise.all(servers.filter(({ enabled }) => enabled).map((server) => this.connect(server)))
  }

  async disconnectAll(): Promise<void> {
    this.latestLoad++
    await this.replaceServers([])
  }

  listServers(): McpServerStatus[] {
    return this.servers.map((server) => {
      const { name, enabled, tools, error } = server
      const hidden = tools.filter((tool) => this.serversWith(tool.name)[0] !== server)
      const hiddenTools = hidden.length > 0 ? hidden.map((tool) => tool.name) : undefined
      return { name, enabled, tools: tools.length, hiddenTools, error }
    })
  }

  /** Returns the tools that can be used. Of several with the same name, it's the one of the first server. */
  getAllTools(): OfferedTool[] {
    return this.servers.flatMap((server) =>
      server.tools.flatMap((tool) => {
        const [first, ...others] = this.serversWith(tool.name)
        const sameNameAt = others.map(({ name }) => name)
        return first === server ? { ...tool, serverName: server.name, sameNameAt } : []
      }),
    )
  }

  private serversWith(toolName: string): McpServer[] {
    return this.servers.filter(({ tools }) => tools.some(({ name }) => name === toolName))
  }

  /** Calls a tool. If several servers have a tool of that name, the first server is used. */
  async callTool(name: string, args: ToolArgs, signal?: AbortSignal): Promise<ToolResultRecord> {
    const [server] = this.serversWith(name)
    if (!server) throw new Error(`MCP 工具 "${name}" 未找到`)
    await server.client.connect()
    return server.client.callTool(name, args, signal)
  }

  private async replaceServers(servers: McpServer[]): Promise<void> {
    const before = this.servers
    this.servers = servers
    this.onToolsChanged()
    await Promise.all(before.map(({ client }) => client.disconnect()))
  }

  private async connect(server: McpServer): Promise<void> {
    const { name, client } = server
    try {
      await client.connect()
      server.tools = await client.listTools()
    } catch (error) {
      await client.disconnect()
      if (!this.servers.includes(server)) return
      server.enabled = false
      server.error = messageOf(error)
      console.warn(`[MCPServerManager] "${name}" 连接失败: ${server.error}，已标记为禁用`)
    }
    this.onToolsChanged()
  }
}

async function createServer([name, config]: [string, unknown]): Promise<McpServer> {
  // Loaded only when needed, because the MCP SDK is slow to load and most users have no servers.
  const { MCPClient } = await import('./MCPClient')
  return { name, client: new MCPClient(name, config), tools: [], enabled: !isDisabled(config) }
}
