import { unwatchFile, watchFile } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { McpReload } from '../../../shared/hostApi/mcp'
import { messageOf } from '../../../shared/result'
import { userDataFolder } from '../../base/program/appFolders'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { ToolRegistry } from '../registry/ToolRegistry'
import { bridgeMCPTools } from './bridgeMCPTools'
import { mcpImageFolder } from './keepImages'
import { MCPServerManager } from './MCPServerManager'

const lookEveryMs = 2000
const firstToolsMs = 10_000

/**
 * Answers `mcp.*` and offers the agent the tools of the configured servers, again after each change of their file.
 * Answers how to end the servers.
 */
export function registerMcpOperations(
  bridge: Bridge,
  mainWindow: () => ShellWindow | undefined,
  registry: ToolRegistry,
): () => Promise<void> {
  const configPath = join(userDataFolder(), 'mcp-servers.json')
  const manager: MCPServerManager = new MCPServerManager(() => bridgeMCPTools(manager, registry))

  let reloads = 0
  const reload = async () => {
    const mine = ++reloads
    const tell = (news: McpReload) => {
      const window = mainWindow()
      // A newer one, whose servers are still starting, tells more.
      if (window && mine === reloads) bridge.send(window, 'mcp', 'onReloaded', news)
    }
    try {
      await manager.reloadFromConfig(configPath)
      const news = { servers: manager.listServers(), toolCount: manager.getAllTools().length }
      tell(news)
      return { success: true, ...news }
    } catch (error) {
      console.warn(`[MCP] 热重载失败: ${messageOf(error)}`)
      const news = { servers: [], toolCount: 0, error: messageOf(error) }
      tell(news)
      return { success: false, ...news }
    }
  }
  bridge.handle('mcp', {
    reload,
    status: () => ({
      configPath,
      servers: manager.listServers(),
      tools: manager.getAllTools().map(({ name }) => name),
    }),
  })

  void rm(mcpImageFolder(), { recursive: true, force: true }).catch(() => {}) // it is tried again at the next start
  manager
    .reloadFromConfig(configPath)
    .catch((error: unknown) => console.warn(`[MCPServerManager] 跳过 MCP 配置加载: ${messageOf(error)}`))
  const timer = setTimeout(() => {
    if (manager.getAllTools().length === 0) console.warn('[MCPBridge] MCP 工具加载超时，跳过桥接')
  }, firstToolsMs)
  watchFile(configPath, { interval: lookEveryMs }, (now, before) => {
    if (now.mtimeMs !== before.mtimeMs || now.size !== before.size) void reload()
  })
  return async () => {
    clearTimeout(timer)
    unwatchFile(configPath)
    await manager.disconnectAll()
  }
}
