/*
 * Keeps a state for each window, merges in the changes that its page reports over the bridge, and
 * draws the menu again from that state and the recent lists. A chosen item either sends an action
 * to the page of the same window or is carried out here, as with zooming and quitting. Menu and
 * zoom commands share the state, which is created on first use.
 */
import type { MenuState } from '../../../shared/hostApi/window'
import type { RecentWorkspace, Workspace } from '../../../shared/hostApi/workspace'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { isFile } from '../../base/files/fileEntry'
import type { DesktopShell } from '../DesktopShell'
import { buildChatMenu } from './buildChatMenu'
import { buildEditorMenu } from './buildEditorMenu'
import { showMainWindow } from './mainWindow'
import type { MenuActions } from './menuParts'

/** The recent folders that the menus list and open. */
interface RecentFolders {
  getRecent(): Promise<RecentWorkspace[]>
  openFolder(): Promise<Workspace | null>
  /** Returns false if the folder no longer exists. */
  reopen(workspace: Workspace): Promise<boolean>
}

/** The recent single files, which the code editor opens. */
interface RecentFiles {
  all(): Promise<RecentWorkspace[]>
  remove(path: string): Promise<void>
}

interface WindowState {
  menu: MenuState
  zoomLevel: number
}

const initialState: WindowState = {
  menu: {
    view: 'chat',
    signedIn: false,
    sidebarVisible: true,
    fullscreen: false,
    autoSave: true,
    isDebugging: false,
  },
  zoomLevel: 0,
}

/** Builds the menu of each window from the state that its page reports, and handles other requests for the window. */
export class WindowMenus {
  /**
   * Held weakly, so a state can be freed together with its window.
   */
  private readonly states = new WeakMap<ShellWindow, WindowState>()

  constructor(
    private readonly bridge: Bridge,
    private readonly shell: DesktopShell,
    private readonly folders: RecentFolders,
    private readonly files: RecentFiles,
    private readonly isWorking: () => boolean,
  ) {
    shell.onLastHeldOpen(() => void this.quit())
    const caller = () => bridge.callingWindow()!
    bridge.handle('menu', {
      updateState: async (change) => {
        const { menu } = this.stateOf(caller())
        // Changes the stored object in place, so a page may report just the fields that differ.
        Object.assign(menu, change)
        await this.draw(caller())
      },
    })
    bridge.handle('window', {
      isFullscreen: () => caller().isFullscreen,
      setZoom: (level) => this.setZoom(caller(), level, true),
    })
  }

  async drawAll(): Promise<void> {
    await Promise.all(this.shell.windows().map((window) => this.draw(window)))
  }

  private async draw(window: ShellWindow): Promise<void> {
    // The lists are read before the state, so a change that arrives during this wait is still
    // drawn.
    const [folders, files] = await Promise.all([this.folders.getRecent(), this.files.all()])
    const { menu } = this.stateOf(window)
    const build = menu.view === 'editor' ? buildEditorMenu : buildChatMenu
    this.shell.setMenu(window, build(menu, { folders, files }, this.actionsIn(window)))
  }

  private actionsIn(window: ShellWindow): MenuActions {
    const send: MenuActions['send'] = (action, extra = {}) =>
      void this.bridge.send(window, 'menu', 'onAction', action, extra)
    // Step 0 resets the zoom, other steps add to the stored level. At level 5 a step of 1 asks for
    // 6, which setZoom limits to 5 again.
    const zoom = (step: number) =>
      this.setZoom(window, step === 0 ? 0 : this.stateOf(window).zoomLevel + step, false)
    return {
      send,
      openFolder: async () => {
        const folder = await this.folders.openFolder()
        if (folder) send('file:open-folder', { ...folder })
      },
      openRecent: async ({ path, name }) => {
        if (await this.folders.reopen({ path, name })) return send('file:open-folder', { path, name })
        await this.shell.messageBox({ text: '这个文件夹已经不在了', detail: path, buttons: ['好'] })
      },
      openRecentFile: async ({ path, name }) => {
        if (isFile(path)) return send('file:open', { path, name })
        // The windows share one list of files, so all of them are drawn again once the entry is
        // gone.
        await this.files.remove(path)
        await this.drawAll()
        await this.shell.messageBox({ text: '这个文件已经不在了', detail: path, buttons: ['好'] })
      },
      showMainWindow: window.kind === 'main' ? undefined : () => showMainWindow(this.shell),
      toggleFullscreen: () => window.setFullscreen(!window.isFullscreen),
      zoom,
      quit: () => this.quit(),
    }
  }

  /** Quits. Asks first if a task is running. */
  private async quit(): Promise<void> {
    const text = '还有任务正在进行，退出后会停止。确定要退出吗？'
    // Button 1 stops the task and quits; with any other answer the windows stay open. Without a
    // running task the question is skipped.
    if (this.isWorking() && (await this.shell.messageBox({ text, buttons: ['取消', '停止并退出'] })) !== 1)
      return
    await Promise.all(this.shell.windows().map((window) => window.close()))
  }

  private async setZoom(window: ShellWindow, level: number, lasts: boolean): Promise<void> {
    // Keeps the level between -5 and 5: 9 becomes 5, while NaN or an infinite value becomes 0.
    const zoomLevel = Math.max(-5, Math.min(5, Number.isFinite(level) ? level : 0))
    this.stateOf(window).zoomLevel = zoomLevel
    await window.setZoom(zoomLevel, lasts)
  }

  private stateOf(window: ShellWindow): WindowState {
    // Cloned, because updateState changes the menu in place and would otherwise alter the starting
    // state of later windows.
    const state = this.states.get(window) ?? structuredClone(initialState)
    this.states.set(window, state)
    return state
  }
}
