import type { McpServerStatus } from '../../../shared/hostApi/mcp'
import { messageOf } from '../../../shared/result'
import type { ToolArgs, ToolResultRecord } from '../registry/types'
import type { MCPClient } from './MCPClient'
import { isSwitchedOff, readServerConfigs } from './serverConfig'
import type { ToolDescription } from './toolDescription'

/** A server's tool as it is offered to the agent. */
export interface OfferedTool extends ToolDescription {
  serverName: string
}

interface McpServer {
  name: string
  client: MCPClient
  tools: ToolDescription[]
  /** False when its user has switched it off, and once connecting has failed. */
  enabled: boolean
  /** Why it failed. */
  error?: string
}

/** The servers that the user has configured, in the order of their file. */
export class MCPServerManager {
  private servers: McpServer[] = []
  private loads = 0

  /** `onTools` hears when other tools are offered than before. */
  constructor(private readonly onTools: () => void) {}

  /**
   * Puts the configured servers in place of those before, also of those that are still connecting. One that
   * doesn't answer holds up no other. Where the file can't be read, all stays as it is.
   */
  async reloadFromConfig(path: string): Promise<void> {
    const configs = readServerConfigs(path)
    const load = ++this.loads
    const servers = await Promise.all(configs.map(createServer))
    if (load !== this.loads) return // a newer one has begun
    await this.replaceServers(servers)
    if (load !== this.loads) return
    await Promise.all(servers.filter(({ enabled }) => enabled).map((server) => this.connect(server)))
  }

  async disconnectAll(): Promise<void> {
    this.loads++
    await this.replaceServers([])
  }

  listServers(): McpServerStatus[] {
    return this.servers.map(({ name, enabled, tools, error }) => ({
      name,
      enabled,
      tools: tools.length,
      error,
    }))
  }

  getAllTools(): OfferedTool[] {
    return this.servers.flatMap(({ name, tools }) => tools.map((tool) => ({ ...tool, serverName: name })))
  }

  /** Of several servers with such a tool the first one answers. */
  async callTool(name: string, args: ToolArgs, signal?: AbortSignal): Promise<ToolResultRecord> {
    const server = this.servers.find(({ tools }) => tools.some((tool) => tool.name === name))
    if (!server) throw new Error(`MCP 工具 "${name}" 未找到`)
    await server.client.connect()
    return server.client.callTool(name, args, signal)
  }

  private async replaceServers(servers: McpServer[]): Promise<void> {
    const before = this.servers
    this.servers = servers
    this.onTools()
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
    this.onTools()
  }
}

async function createServer([name, config]: [string, unknown]): Promise<McpServer> {
  // Its library takes its time to load, and most people have no servers.
  const { MCPClient } = await import('./MCPClient')
  return { name, client: new MCPClient(name, config), tools: [], enabled: !isSwitchedOff(config) }
}
