import { join } from 'node:path'
import packageFile from '../../package.json'
import type { UsageEntry } from '../shared/hostApi/account'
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
import { signedInName, signedInUser } from './storage/secrets/signedInUser'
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

/**
 * Starts all services and registers their bridge operations. Returns the steps that end them, in the order in which
 * they must run.
 */
export async function startServices(core: CoreServices): Promise<Record<string, () => unknown>> {
  const { bridge, shell, secrets, accounts, folder } = core
  const hiddenPages = new HiddenPages(join(folder, 'hidden-browser'))
  const leftoversEnded = endLeftoverPrograms(join(folder, 'running')).catch((error: unknown) =>
    writeStartupLog('LEFT_RUNNING', error),
  )
  applyProxy(undefined)
  await applyLoginSearchPath() // before any service starts a program

  registerAccountOperations(bridge, { accounts, secrets })
  const meter = new TokenMeter(folder)
  registerBillingOperations(bridge, meter)
  const withFolderGrantRetry = createFolderGrant(shell)
  const { workspaces, menus, endSearch } = startWorkspaces(core, withFolderGrantRetry)
  registerDesktopOperations(bridge, {
    shell,
    appVersion: packageFile.version,
    readSiteIcon,
    sandbox: { getSandbox: sandboxState, setSandbox: switchSandbox },
  })
  const editor = startEditor(core)
  const tools = startTools({
    bridge,
    shell,
    withFolderGrantRetry,
    hiddenPages,
    languageServers: editor.languageServers,
    userName: () => signedInName(secrets),
  })
  const { toolRegistry, painters, devServers } = tools
  registerPreviewBrowser(bridge, shell, hiddenPages, new ServedPages(devServers))
  registerPluginOperations(bridge, { shell, toolRegistry, folder: join(folder, 'plugins') })
  registerModelOperations(bridge)
  hideStoredKeys(secrets).catch(() => {}) // if the store is locked, keys are still hidden once they are used
  registerChatOperations(bridge, {
    sendFeedback,
    outputFolder: ownOutputFolder,
    writeWordFile: (document) => writeWordFile({ ...document, painters }),
  })
  registerWorkflowOperations(bridge, { shell, toolRegistry, createProvider: modelRegistry.createProvider })
  registerMemoryOperations(bridge)
  registerKnowledgeOperations(bridge, folder)
  const endAgent = await startAgent({ ...core, meter }, tools, workspaces, leftoversEnded)
  await core.window
  void menus.drawAll()
  bridge.complete()

  return {
    ...endAgent,
    ...tools.ends,
    ...editor.ends,
    workspaceSearch: endSearch,
    hiddenPages: () => hiddenPages.close(),
  }
}

function startEditor({ bridge, shell, folder }: CoreServices) {
  registerFsBridge(bridge)
  registerExtensionOperations(bridge, join(folder, 'extensions'))
  registerGitOperations(bridge, shell)
  const languages = registerLanguageOperations(bridge)
  return {
    languageServers: languages.servers,
    ends: {
      debugging: registerDebugOperations(bridge),
      languageServers: languages.end,
      terminals: registerTerminalOperations(bridge),
    },
  }
}

/** Starts the agent and connects it with the conversations, whose deletion also deletes the data of their tasks. */
async function startAgent(
  { bridge, shell, secrets, records, meter }: CoreServices & { meter: TokenMeter },
  { toolRegistry, tracker, devServers }: ReturnType<typeof startTools>,
  workspaces: RecentWorkspaces,
  leftoversEnded: Promise<void>,
) {
  const { store, conversations } = await records // this also migrates the agents of earlier versions
  registerAgentFiles(bridge, registerAgentManager(bridge, shell.windows))
  const turns = new TurnFiles(join(store.folder, 'turns'))
  const agent = {
    toolRegistry,
    watchFolders: (folders: string[]) => tracker.prepare(folders),
    releaseChanges: (backupIds: readonly string[]) => tracker.release(backupIds),
    recoverChanges: (tell: Parameters<typeof tracker.recover>[0]) =>
      leftoversEnded.then(() => tracker.recover(tell)).finally(() => tracker.startPruning()),
    nodes: { ...agentNodes, verify: nodeVerify(devServers) },
    createProvider: modelRegistry.createProvider,
    slots: { acquire: acquireTaskSlot, release: releaseTaskSlot, settle: settleAgentTask },
    checkpoints: store.collection('agent_checkpoints'),
    turns,
    recentFolders: async () =>
      projectMemory.latestFolders(await signedInUser(secrets), await workspaces.getRecent()),
    recordUsage: (usage: UsageEntry) => meter.record(usage),
    reportError: reportClientError,
    exit: () => process.kill(process.pid, 'SIGTERM'),
  }
  const { discardTasks } = registerAgentOperations(bridge, shell.windows, agent)
  void conversations.setListener({
    onStored: scheduleExport,
    onTasksDeleted: (id, taskIds) => discardTasks(taskIds).then(() => turns.delete(id, taskIds)),
    onDeleted: (id, taskIds) =>
      Promise.all([
        discardTasks(taskIds).then(() => Promise.all([goalMemory.forget(id), turns.deleteAll(id)])),
        removeExport(id),
      ]),
  })
  onTasksRunning((running) => shell.setTaskRunning(running))
  return { changes: () => tracker.close(), tasks: () => stopAllTasks(agent), copies: finishExports }
}

function startWorkspaces(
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
