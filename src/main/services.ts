import { join } from 'node:path'
import packageFile from '../../package.json'
import { registerAccountOperations } from './cloud/accounts/accountSession'
import type { LocalAccounts } from './cloud/accounts/localAccounts'
import { agentNodes } from './agent/agentNodes'
import { nodeVerify } from './agent/verify/nodeVerify'
import { registerAgentFiles } from './agentFiles/registerAgentFiles'
import { registerAgentManager } from './agentFiles/registerAgentManager'
import type { Bridge } from './bridge/bridge'
import { registerLanguageOperations } from './editor/language/registerLanguageOperations'
import { registerChatOperations } from './chat/registerChatOperations'
import { scheduleExport, finishExports, removeExport } from './chat/export'
import { reportClientError } from './cloud/client/clientErrors'
import { acquireTaskSlot, onTasksRunning, releaseTaskSlot, settleAgentTask } from './cloud/client/taskSlots'
import { runningTasks } from './agent/task/runningTasks'
import { TurnFiles } from './agent/task/turn/TurnFiles'
import { registerAgentOperations, stopAllTasks } from './agent/entry/agentOperations'
import { goalMemory } from './agent/memory/GoalMemory'
import { projectMemory } from './agent/memory/ProjectMemory'
import { registerMemoryOperations, sendFeedback } from './agent/memory/registerMemoryOperations'
import { registerKnowledgeOperations } from './knowledge/registerKnowledgeOperations'
import { hideStoredKeys } from './models/choice/hideStoredKeys'
import { registerModelOperations } from './models/choice/registerModelOperations'
import { modelRegistry } from './models/choice/modelRegistry'
import type { registerRecordOperations } from './storage/registerRecordOperations'
import type { DesktopShell } from './desktop/DesktopShell'
import { registerDebugOperations } from './editor/debugger/registerDebugOperations'
import { registerExtensionOperations } from './editor/extensions/registerExtensionOperations'
import { registerFsBridge } from './editor/files/registerFsBridge'
import { registerGitOperations } from './editor/git/registerGitOperations'
import { registerTerminalOperations } from './editor/terminals/registerTerminalOperations'
import type { SecretStore } from './storage/secrets/secretStore'
import { signedInUser } from './storage/secrets/signedInUser'
import { registerDesktopOperations } from './desktop/registerDesktopOperations'
import { HiddenPages } from './desktop/browser/hiddenPages'
import { registerPreviewBrowser } from './desktop/windows/preview/registerPreviewBrowser'
import { applyProxy } from './desktop/system/proxy'
import { applyLoginSearchPath } from './base/processes/loginSearchPath'
import { endLeftoverPrograms } from './base/processes/runningNotes'
import { writeStartupLog } from './base/program/startupLog'
import { writeWordFile } from './tools/documents/word/writeWordFile'
import { ServedPages } from './tools/commands/devServers/ServedPages'
import { readSiteIcon } from './tools/web/readSiteIcon'
import { sandboxState, switchSandbox } from './tools/commands/sandbox/sandbox'
import { startTools } from './tools/startTools'
import { registerPluginOperations } from './plugins/registerPluginOperations'
import { registerBillingOperations, TokenMeter } from './cloud/usage/tokenMeter'
import { editorWindowOpener } from './desktop/windows/editorWindowOpener'
import { WindowMenus } from './desktop/windows/WindowMenus'
import { registerWorkflowOperations } from './workflows/registerWorkflowOperations'
import { registerFileOperations } from './workspace/registerFileOperations'
import { ownOutputFolder } from './base/program/appFolders'
import { createFolderGrant, type WithFolderGrantRetry } from './workspace/folders/folderGrant'
import { RecentWorkspaces } from './workspace/folders/RecentWorkspaces'
import { registerWorkspaceOperations } from './workspace/registerWorkspaceOperations'

interface CoreServices {
  bridge: Bridge
  shell: DesktopShell
  secrets: SecretStore
  accounts: LocalAccounts
  /** The user-data folder. */
  folder: string
  records: ReturnType<typeof registerRecordOperations>
  window: Promise<unknown>
}

/** Makes every service and lets it answer its part of the bridge. Answers how to end them, in order. */
export async function startServices(core: CoreServices): Promise<Record<string, () => unknown>> {
  const { bridge, shell, secrets, accounts, folder } = core
  const hiddenPages = new HiddenPages(join(folder, 'hidden-browser'))
  const leftEnded = endLeftoverPrograms(join(folder, 'running')).catch((error: unknown) =>
    writeStartupLog('LEFT_RUNNING', error),
  )
  applyProxy(undefined)
  await applyLoginSearchPath() // of the commands that the services run

  registerAccountOperations(bridge, { accounts, secrets })
  registerBillingOperations(bridge, new TokenMeter(folder))
  const withFolderGrantRetry = createFolderGrant(shell)
  const { workspaces, menus, endSearch } = serveWorkspaces(core, withFolderGrantRetry)
  registerDesktopOperations(bridge, {
    shell,
    appVersion: packageFile.version,
    readSiteIcon,
    sandbox: { getSandbox: sandboxState, setSandbox: switchSandbox },
  })
  registerFsBridge(bridge)
  registerExtensionOperations(bridge, join(folder, 'extensions'))
  const endDebugging = registerDebugOperations(bridge)
  const endTerminals = registerTerminalOperations(bridge)
  registerGitOperations(bridge, shell)

  const languages = registerLanguageOperations(bridge)
  const tools = startTools({
    bridge,
    shell,
    withFolderGrantRetry,
    hiddenPages,
    languageServers: languages.servers,
  })
  const { toolRegistry, tracker, painters, devServers, ends } = tools
  registerPreviewBrowser(bridge, shell, hiddenPages, new ServedPages(devServers))
  registerPluginOperations(bridge, { shell, toolRegistry, folder: join(folder, 'plugins') })
  registerModelOperations(bridge)
  hideStoredKeys(secrets).catch(() => {}) // a locked store: those in use are hidden all the same
  registerChatOperations(bridge, {
    sendFeedback,
    outputFolder: ownOutputFolder,
    writeWordFile: (document) => writeWordFile({ ...document, painters }),
  })
  registerWorkflowOperations(bridge, { shell, toolRegistry, createProvider: modelRegistry.createProvider })
  registerMemoryOperations(bridge)
  registerKnowledgeOperations(bridge, folder)
  const { store, conversations } = await core.records // which brings agents of earlier versions up to date, too
  registerAgentFiles(bridge, registerAgentManager(bridge, shell.windows))
  const turns = new TurnFiles(join(store.folder, 'turns'))
  const agent = {
    toolRegistry,
    watchFolders: (folders: string[]) => tracker.prepare(folders),
    releaseChanges: (backupIds: readonly string[]) => tracker.release(backupIds),
    recoverChanges: (tell: Parameters<typeof tracker.recover>[0]) =>
      leftEnded.then(() => tracker.recover(tell)).finally(() => tracker.startPruning()),
    nodes: { ...agentNodes, verify: nodeVerify(devServers) },
    createProvider: modelRegistry.createProvider,
    slots: { acquire: acquireTaskSlot, release: releaseTaskSlot, settle: settleAgentTask },
    checkpoints: store.collection('agent_checkpoints'),
    turns,
    recentFolders: async () =>
      projectMemory.latestFolders(await signedInUser(secrets), await workspaces.getRecent()),
    reportError: reportClientError,
    exit: () => process.kill(process.pid, 'SIGTERM'),
  }
  const { discardTasks } = registerAgentOperations(bridge, shell.windows, agent)
  void conversations.setListener({
    onStored: scheduleExport,
    onDeleted: (id, taskIds) =>
      Promise.all([
        discardTasks(taskIds).then(() => Promise.all([goalMemory.forget(id), turns.deleteAll(id)])),
        removeExport(id),
      ]),
  })
  onTasksRunning((running) => shell.setTaskRunning(running))
  await core.window
  void menus.drawAll()
  bridge.complete()

  return {
    changes: () => tracker.close(),
    tasks: () => stopAllTasks(agent),
    copies: finishExports,
    ...ends,
    debugging: endDebugging,
    languageServers: languages.end,
    terminals: endTerminals,
    workspaceSearch: endSearch,
    hiddenPages: () => hiddenPages.close(),
  }
}

function serveWorkspaces(
  { bridge, shell, secrets }: CoreServices,
  withFolderGrantRetry: WithFolderGrantRetry,
) {
  const services = {
    shell,
    signedInUser: () => signedInUser(secrets),
    redrawMenus: () => menus.drawAll(),
  }
  const workspaces: RecentWorkspaces = new RecentWorkspaces({ ...services, bridge })
  const files = registerFileOperations(bridge, services)
  const menus: WindowMenus = new WindowMenus(
    bridge,
    shell,
    workspaces,
    files,
    () => runningTasks().length > 0,
  )
  const endSearch = registerWorkspaceOperations(bridge, {
    shell,
    workspaces,
    withFolderGrantRetry,
    openEditorWindow: editorWindowOpener(shell),
  })
  return { workspaces, menus, endSearch }
}
