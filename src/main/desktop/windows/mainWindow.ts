import type { MenuState } from '../../../shared/hostApi/window'
import type { RecentWorkspace, Workspace } from '../../../shared/hostApi/workspace'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { DesktopShell } from '../DesktopShell'
import { buildChatMenu } from './buildChatMenu'

/** The folders that the menu offers and opens. */
interface WorkspaceMenu {
  getRecent(): Promise<RecentWorkspace[]>
  openFolder(): Promise<Workspace | null>
  /** False when the folder is gone. */
  reopen(workspace: Workspace): Promise<boolean>
}

/** The main window with its menu, and what the page asks of its window. */
export class MainWindow {
  private zoomLevel = 0
  private state: MenuState = {
    signedIn: false,
    sidebarVisible: true,
    fullscreen: false,
    pinned: false,
    zoomLevel: 0,
    autoSave: false,
  }

  private constructor(
    private readonly shell: DesktopShell,
    private readonly window: ShellWindow,
    private readonly bridge: Bridge,
  ) {}

  static async open(shell: DesktopShell, bridge: Bridge): Promise<MainWindow> {
    const window = await shell.openWindow({
      kind: 'main',
      url: '/',
      width: 1400,
      height: 900,
      minWidth: 1024,
      minHeight: 680,
      isMinimised: process.argv.includes('--minimised'), // so that it can open at login
    })
    return new MainWindow(shell, window, bridge)
  }

  /** Answers `menu.*` and `window.*` and draws the menu. */
  serve(workspaces: WorkspaceMenu): void {
    const { bridge } = this
    bridge.handle('menu', {
      updateState: async (partial) => {
        this.state = { ...this.state, ...partial }
        await this.drawMenu(workspaces)
      },
    })
    bridge.handle('window', {
      isFullscreen: () => this.window.isFullscreen,
      setZoom: (level) => this.setZoom(level, true),
    })
    void this.drawMenu(workspaces)
  }

  async drawMenu(workspaces: WorkspaceMenu): Promise<void> {
    const send = (action: string, extra: Record<string, unknown> = {}) =>
      void this.bridge.send(this.window, 'menu', 'onAction', action, extra)
    const template = buildChatMenu(this.state, await workspaces.getRecent(), {
      send,
      openFolder: async () => {
        const folder = await workspaces.openFolder()
        if (folder) send('file:open-folder', { ...folder })
      },
      openRecent: async (workspace) => {
        if (await workspaces.reopen(workspace))
          send('file:open-folder', { path: workspace.path, name: workspace.name })
        else
          await this.shell.messageBox({
            text: '这个文件夹已经不在了',
            detail: workspace.path,
            buttons: ['好'],
          })
      },
      toggleFullscreen: () => this.window.setFullscreen(!this.window.isFullscreen),
      zoom: (step) => this.setZoom(step === 0 ? 0 : this.zoomLevel + step, false),
      quit: () => this.window.close(),
    })
    this.shell.setMenu(this.window, template)
  }

  private async setZoom(level: number, lasts: boolean): Promise<void> {
    this.zoomLevel = Math.max(-5, Math.min(5, Number.isFinite(level) ? level : 0))
    await this.window.setZoom(this.zoomLevel, lasts)
  }
}
