import type { Bridge } from '../bridge/bridge'
import type { DesktopShell } from '../shell/DesktopShell'
import { getDefaultWorkspacePath } from '../system/defaultWorkspace'
import type { WithFolderGrantRetry } from '../workspace/folderGrant'
import { createOutputDirResolver } from '../workspace/outputFolder'
import { registerDocumentTools } from './documents/register'
import { initFileBackupService } from './files/FileBackupService'
import { registerFileTools } from './files/registerFileTools'
import { registerClosingTools } from './framework/closingTools'
import { registerToolOperations } from './framework/toolOperations'
import { ToolRegistry } from './framework/ToolRegistry'
import { CodeExecutionTool } from './shell/CodeExecutionTool'
import { DeployTool } from './shell/deploy/DeployTool'
import { DevServers } from './shell/devServers/DevServers'
import { ShellExecutionTool } from './shell/ShellExecutionTool'
import { HttpClientTool } from './web/HttpClientTool'

interface Surroundings {
  bridge: Bridge
  shell: DesktopShell
  withFolderGrantRetry: WithFolderGrantRetry
}

/** Makes what the agent works with, in the order in which models see it, and says how to end what that runs. */
export function startTools({ bridge, shell, withFolderGrantRetry }: Surroundings) {
  const toolRegistry = new ToolRegistry()
  const devServers = new DevServers()
  const resolveOutputDir = createOutputDirResolver(shell)
  initFileBackupService(getDefaultWorkspacePath())
  void devServers.cleanupOrphanDevServers()

  toolRegistry.registerTool(new ShellExecutionTool(devServers))
  const closeFileTools = registerFileTools(toolRegistry, withFolderGrantRetry)
  toolRegistry.registerTool(new DeployTool())
  toolRegistry.registerTool(new CodeExecutionTool(resolveOutputDir))
  toolRegistry.registerTool(new HttpClientTool())
  registerDocumentTools(toolRegistry, resolveOutputDir)
  registerClosingTools(toolRegistry)
  registerToolOperations(bridge, toolRegistry)
  return {
    toolRegistry,
    ends: { devServers: () => devServers.cleanupAllDevServers(), fileSearch: closeFileTools },
  }
}
