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
  let problem: string | undefined
  /** At the start of the program only what went wrong is told. */
  const reload = async (isStart = false) => {
    const mine = ++reloads
    const tell = (news: McpReload) => {
      const window = mainWindow()
      const isNews = !isStart || news.error || news.servers.some(({ enabled }) => !enabled)
      // A newer one, whose servers are still starting, tells more.
      if (window && isNews && mine === reloads) bridge.send(window, 'mcp', 'onReloaded', news)
    }
    problem = undefined
    try {
      await manager.reloadFromConfig(configPath)
      const news = { servers: manager.listServers(), toolCount: manager.getAllTools().length }
      tell(news)
      return { success: true, ...news }
    } catch (error) {
      problem = messageOf(error)
      console.warn(`[MCP] 无法加载配置: ${problem}`)
      const news = { servers: [], toolCount: 0, error: problem }
      tell(news)
      return { success: false, ...news }
    }
  }
  bridge.handle('mcp', {
    reload: () => reload(),
    status: () => ({
      configPath,
      servers: manager.listServers(),
      tools: manager.getAllTools().map(({ name }) => name),
      error: problem,
    }),
  })

  void rm(mcpImageFolder(), { recursive: true, force: true }).catch(() => {}) // it is tried again at the next start
  void reload(true)
  const timer = setTimeout(() => {
    const isWaitedFor = manager.listServers().some(({ enabled }) => enabled)
    if (isWaitedFor && manager.getAllTools().length === 0)
      console.warn('[MCPBridge] MCP 工具加载超时，跳过桥接')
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
