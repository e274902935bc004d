import { join } from 'node:path'
import packageFile from '../../package.json'
import { deployment } from '../shared/deployment'
import { failure } from '../shared/result'
import { registerAccountOperations } from './accounts/accountSession'
import type { LocalAccounts } from './accounts/localAccounts'
import { AdaptiveClassifier } from './agent/classify/AdaptiveClassifier'
import { agentNodes } from './agent/nodes'
import type { Bridge } from './bridge/bridge'
import { registerChatOperations } from './chat/chatOperations'
import { reportClientError } from './cloud/clientErrors'
import { acquireTaskSlot, onTasksRunning, releaseTaskSlot, settleAgentTask } from './cloud/taskSlots'
import { registerAgentOperations, stopAllTasks } from './engine/entry/register'
import { loadGraphLibraryWhenIdle } from './engine/run/graphLibrary'
import { registerModelOperations } from './llm/modelOperations'
import { modelRegistry } from './llm/models'
import type { LLMProvider } from './llm/types'
import { MigrationRunner, recordMigrations } from './records/migrations'
import { RecordStore, registerDatabaseOperations } from './records/recordStore'
import type { DesktopShell, SecretStore } from './shell/DesktopShell'
import { HiddenPages } from './shell/hiddenPages'
import { registerPreviewBrowser } from './shell/previewBrowser'
import { applyProxy } from './shell/proxy'
import { checkForUpdate } from './shell/updater'
import { registerDocumentTools, writeWordFile } from './tools/documents/register'
import { initFileBackupService } from './tools/files/FileBackupService'
import { DevServers } from './tools/shell/devServers/DevServers'
import { registerProcessTools, registerShellTool } from './tools/shell/registerShellTools'
import { createOutputDirResolver } from './workspace/outputFolder'
import { registerFileTools } from './tools/files/registerFileTools'
import { registerClosingTools } from './tools/framework/closingTools'
import { ToolRegistry } from './tools/framework/ToolRegistry'
import { registerToolOperations } from './tools/framework/toolOperations'
import { adoptLoginSearchPath } from './system/loginSearchPath'
import { getDefaultWorkspacePath } from './system/defaultWorkspace'
import { registerBillingOperations, TokenMeter } from './usage/tokenMeter'
import type { MainWindow } from './windows/mainWindow'
import { registerFileOperations } from './workspace/fileOperations'
import { createFolderGrant, type WithFolderGrantRetry } from './workspace/folderGrant'
import { RecentWorkspaces } from './workspace/recentWorkspaces'
import { registerWorkspaceOperations } from './workspace/workspaceOperations'

interface Ground {
  bridge: Bridge
  shell: DesktopShell
  secrets: SecretStore
  accounts: LocalAccounts
  /** The user-data folder. */
  folder: string
  window: Promise<MainWindow>
}

/** Makes every service and lets it answer its part of the bridge. Answers how to end them, in order. */
export async function startServices(ground: Ground): Promise<Record<string, () => unknown>> {
  const { bridge, shell, secrets, accounts, folder } = ground
  const hiddenPages = new HiddenPages(join(folder, 'hidden-browser'))
  applyProxy(undefined)
  await adoptLoginSearchPath() // of the commands that the services run

  await serveRecords(bridge, folder)
  registerAccountOperations(bridge, { accounts, secrets })
  registerBillingOperations(bridge, new TokenMeter(folder))
  const withFolderGrantRetry = createFolderGrant(shell)
  const workspaces = serveWorkspaces(ground, withFolderGrantRetry)
  serveDesktop(bridge, shell, hiddenPages)

  initFileBackupService(getDefaultWorkspacePath())
  const toolRegistry = new ToolRegistry()
  const devServers = new DevServers()
  void devServers.cleanupOrphanDevServers()
  registerShellTool(toolRegistry, devServers)
  const closeFileTools = registerFileTools(toolRegistry, withFolderGrantRetry)
  const resolveOutputDir = createOutputDirResolver(shell)
  registerProcessTools(toolRegistry, resolveOutputDir)
  registerDocumentTools(toolRegistry, resolveOutputDir)
  registerClosingTools(toolRegistry)
  registerToolOperations(bridge, toolRegistry)
  registerModelOperations(bridge)
  registerChatOperations(bridge, { outputFolder: () => join(folder, 'quorvel-output'), writeWordFile })
  const agent = {
    toolRegistry,
    nodes: agentNodes,
    createProvider: modelRegistry.createProvider,
    createClassifier: (provider: LLMProvider) => new AdaptiveClassifier(provider),
    slots: { acquire: acquireTaskSlot, release: releaseTaskSlot, settle: settleAgentTask },
    recentFolders: () => workspaces.getRecent(),
    reportError: reportClientError,
    exit: () => process.kill(process.pid, 'SIGTERM'),
  }
  registerAgentOperations(bridge, () => shell.mainWindow(), agent)
  onTasksRunning((running) => shell.keepAwake(running))
  ;(await ground.window).serve(workspaces)
  bridge.complete()
  loadGraphLibraryWhenIdle()

  return {
    tasks: () => stopAllTasks(agent),
    devServers: () => devServers.cleanupAllDevServers(),
    fileSearch: closeFileTools,
    hiddenPages: () => hiddenPages.close(),
  }
}

async function serveRecords(bridge: Bridge, folder: string): Promise<void> {
  await new MigrationRunner(folder).run(recordMigrations)
  registerDatabaseOperations(bridge, new RecordStore(join(folder, 'database')))
}

function serveWorkspaces(
  { bridge, shell, window }: Ground,
  withFolderGrantRetry: WithFolderGrantRetry,
): RecentWorkspaces {
  const redrawMenus = async (): Promise<void> => (await window).drawMenu(workspaces)
  const workspaces: RecentWorkspaces = new RecentWorkspaces({ bridge, shell, redrawMenus })
  registerWorkspaceOperations(bridge, { shell, workspaces, withFolderGrantRetry })
  registerFileOperations(bridge, shell)
  return workspaces
}

function serveDesktop(bridge: Bridge, shell: DesktopShell, hiddenPages: HiddenPages): void {
  registerPreviewBrowser(bridge, hiddenPages)
  bridge.handle('appSettings', {
    getLoginItem: () => shell.loginItem.get().catch(() => false),
    setLoginItem: async (enabled) => {
      await shell.loginItem.set(enabled).catch(() => {}) // the answer tells whether it worked
      return shell.loginItem.get().catch(() => false)
    },
    setProxy: (rules) => shell.setProxy(String(rules)),
  })
  bridge.handle('preview', {
    openExternal: async (url) => {
      try {
        await shell.openAddress(url)
        return { success: true }
      } catch (error) {
        return failure(error, '无法打开')
      }
    },
  })
  bridge.handle('updater', { check: () => checkForUpdate(deployment.updateFeedUrl, packageFile.version) })
}
