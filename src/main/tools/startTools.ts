import { setHelperSandbox } from '../base/processes/helperSandbox'
import { join } from 'node:path'
import { resultWith } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import type { HiddenPages } from '../desktop/browser/hiddenPages'
import type { DesktopShell } from '../desktop/DesktopShell'
import { ownOutputFolder, userDataFolder } from '../base/program/appFolders'
import type { WithFolderGrantRetry } from '../workspace/folders/folderGrant'
import { createFolderAccess } from '../workspace/folders/folderAccess'
import { createOutputDirResolver } from '../workspace/folders/outputFolder'
import { createDiagramPainter } from './documents/diagrams/createDiagramPainter'
import { drawPicture } from './documents/pictures/drawOffline'
import type { Painters } from './documents/pictures/painters'
import { readDocumentOrCopy } from './documents/readDocumentOrCopy'
import { registerDocumentTools } from './documents/registerDocumentTools'
import { ChangeTracker } from '../workspace/history/ChangeTracker'
import { SnapshotStore } from '../workspace/snapshots/SnapshotStore'
import { initFileBackupService } from '../workspace/history/FileBackupService'
import type { LanguageServers } from './files/languageServers'
import { registerFileTools } from './files/registerFileTools'
import { registerClosingTools } from './registry/registerClosingTools'
import { registerToolOperations } from './registry/registerToolOperations'
import { ToolRegistry } from './registry/ToolRegistry'
import { CodeExecutionTool } from './commands/CodeExecutionTool'
import { DeployTool } from './commands/deploy/DeployTool'
import { DevServers } from './commands/devServers/DevServers'
import { registerRunOperations } from './commands/registerRunOperations'
import { confineHelper } from './commands/sandbox/confineHelper'
import { sandboxState } from './commands/sandbox/sandbox'
import type { CommandPlace } from './commands/types'
import { ShellExecutionTool } from './commands/ShellExecutionTool'
import { registerSkillOperations } from './skills/registerSkillOperations'
import { SkillReadTool } from './skills/SkillReadTool'
import { registerMcpOperations } from './mcp/registerMcpOperations'
import { ImageGenerationTool } from './media/ImageGenerationTool'
import { ReadMediaFileTool } from './media/ReadMediaFileTool'
import { ScreenshotPageTool } from './media/ScreenshotPageTool'
import { HttpClientTool } from './web/HttpClientTool'

interface ToolServices {
  bridge: Bridge
  shell: DesktopShell
  withFolderGrantRetry: WithFolderGrantRetry
  hiddenPages: HiddenPages
  languageServers: LanguageServers
  userName?(): Promise<string | undefined>
}

/** Makes what the agent works with, in the order in which models see it, and says how to end what that runs. */
export function startTools(surroundings: ToolServices) {
  const { bridge, shell, withFolderGrantRetry, hiddenPages, languageServers, userName } = surroundings
  const history = join(userDataFolder(), 'history')
  initFileBackupService(history)
  const snapshots = new SnapshotStore(history)
  const tracker = new ChangeTracker(snapshots, join(userDataFolder(), 'running-commands'))
  const toolRegistry = new ToolRegistry(tracker)
  void sandboxState() // known before the first task
  setHelperSandbox(confineHelper)
  const findUnkept: CommandPlace['findUnkept'] = (folders, paths) => tracker.findUnkept(folders, paths)
  const devServers = new DevServers()
  const resolveOutputDir = createOutputDirResolver(shell)
  void devServers.cleanupOrphanDevServers()

  toolRegistry.registerTool(new ShellExecutionTool(devServers, findUnkept))
  const closeFileTools = registerFileTools(toolRegistry, withFolderGrantRetry, {
    languageServers,
    userName,
  })
  toolRegistry.registerTool(new DeployTool(findUnkept))
  toolRegistry.registerTool(new CodeExecutionTool(resolveOutputDir, findUnkept, devServers))
  toolRegistry.registerTool(new HttpClientTool())
  const ownImages = join(ownOutputFolder(), 'images')
  toolRegistry.registerTool(new ImageGenerationTool(resolveOutputDir, ownImages))
  const painters: Painters = {
    drawDiagram: createDiagramPainter(hiddenPages, toolRegistry),
    drawPicture: (picture) => drawPicture(hiddenPages, picture),
  }
  registerDocumentTools(toolRegistry, resolveOutputDir, painters)
  toolRegistry.registerTool(new ReadMediaFileTool(createFolderAccess(withFolderGrantRetry)))
  toolRegistry.registerTool(
    new ScreenshotPageTool(hiddenPages, (page, workFolder) => shell.offerSite(page, workFolder)),
  )
  registerClosingTools(toolRegistry)
  toolRegistry.registerTool(new SkillReadTool())
  registerToolOperations(bridge, toolRegistry)
  registerSkillOperations(bridge)
  registerRunOperations(bridge, { shell })
  const endMcpServers = registerMcpOperations(bridge, () => shell.mainWindow(), toolRegistry)
  bridge.handle('artifact', {
    readText: (path) => resultWith(async () => ({ data: await readDocumentOrCopy(path) })),
  })
  return {
    toolRegistry,
    tracker,
    painters,
    devServers,
    ends: {
      mcpServers: endMcpServers,
      devServers: () => devServers.cleanupAllDevServers(),
      fileSearch: closeFileTools,
      snapshots: () => snapshots.close(),
    },
  }
}
