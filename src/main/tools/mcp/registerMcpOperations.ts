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
import { mcpImageFolder } from './saveImages'
import { MCPServerManager } from './MCPServerManager'

const pollIntervalMs = 2000
const startTimeoutMs = 10_000

/**
 * Registers the handlers of `mcp.*` and the tools of the configured servers. Reloads them whenever the configuration
 * file changes.
 * @returns a function that stops the servers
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
  /** Reloads the servers and notifies the window. At the start of the program, it is only notified about errors. */
  const reload = async (isStart = false) => {
    const mine = ++reloads
    const notifyWindow = (news: McpReload) => {
      const window = mainWindow()
      const isNews =
        !isStart || news.error || news.servers.some(({ enabled, hiddenTools }) => !enabled || hiddenTools)
      // Skipped if a newer reload is running, which will send its own result.
      if (window && isNews && mine === reloads) bridge.send(window, 'mcp', 'onReloaded', news)
    }
    problem = undefined
    try {
      await manager.reloadFromConfig(configPath)
      const news = { servers: manager.listServers(), toolCount: manager.getAllTools().length }
      notifyWindow(news)
      return { success: true, ...news }
    } catch (error) {
      problem = messageOf(error)
      console.warn(`[MCP] 无法加载配置: ${problem}`)
      const news = { servers: [], toolCount: 0, error: problem }
      notifyWindow(news)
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

  void rm(mcpImageFolder(), { recursive: true, force: true }).catch(() => {}) // if it fails, it is repeated at the next start
  void reload(true)
  const timer = setTimeout(() => {
    const hasEnabledServers = manager.listServers().some(({ enabled }) => enabled)
    if (hasEnabledServers && manager.getAllTools().length === 0)
      console.warn('[MCPBridge] MCP 工具加载超时，跳过桥接')
  }, startTimeoutMs)
  watchFile(configPath, { interval: pollIntervalMs }, (now, before) => {
    if (now.mtimeMs !== before.mtimeMs || now.size !== before.size) void reload()
  })
  return async () => {
    clearTimeout(timer)
    unwatchFile(configPath)
    await manager.disconnectAll()
  }
}
