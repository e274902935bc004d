import { basename, join } from 'node:path'
import type { RecentWorkspace, Workspace } from '../../../shared/hostApi/workspace'
import type { Bridge } from '../../bridge/bridge'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { userDataFolder } from '../../base/program/appFolders'
import { setDefaultWorkspacePath } from './defaultWorkspace'
import { isFolder } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { isOffLimits } from './pathRules'
import { RecentList } from './RecentList'

const ownDataText = '这里是 Quorvel 自己的数据，不能作为工作文件夹'

interface Services {
  bridge: Bridge
  shell: DesktopShell
  signedInUser(): Promise<string>
  /** Redraws the application menu, which lists the recent workspaces. */
  redrawMenus(): unknown
}

/** Manages the folders that the user opened last, and shows the dialogs that open one. */
export class RecentWorkspaces {
  private readonly list

  constructor(private readonly services: Services) {
    this.list = new RecentList(join(userDataFolder(), 'recent-workspaces.json'), services.signedInUser)
  }

  getRecent(): Promise<RecentWorkspace[]> {
    return this.list.all()
  }

  /** Shows a folder dialog without adding the chosen folder to the recent workspaces. */
  async chooseFolder(title = '选择文件夹'): Promise<Workspace | null> {
    const path = await this.services.shell.chooseFolder({ title, canCreate: true })
    return path === null ? null : { path, name: basename(path) || path }
  }

  async openFolder(): Promise<Workspace | null> {
    const folder = await this.chooseFolder('打开文件夹')
    if (!folder) return null
    if (isOffLimits(folder.path)) {
      await this.services.shell.messageBox({ text: ownDataText, detail: folder.path, buttons: ['好'] })
      return null
    }
    await this.rememberWorkspace(folder)
    return folder
  }

  /** Opens a recent workspace again. Returns false and removes it from the list if the folder no longer exists. */
  async reopen({ path, name }: Workspace): Promise<boolean> {
    const exists = isFolder(path) && !isOffLimits(path)
    if (exists) await this.rememberWorkspace({ path, name })
    else await this.remove(path)
    return exists
  }

  async rememberWorkspace({ path, name }: Workspace): Promise<void> {
    if (isOffLimits(path)) throw new Error(`${ownDataText}：${path}`)
    await this.list.add(path, name)
    await setDefaultWorkspacePath(path)
    this.notifyWindows()
  }

  /** Adds a newly created folder to the recent workspaces, unless it lies inside one of them. */
  async rememberNewFolder(path: string): Promise<void> {
    const name = basename(path)
    const isPart = (await this.list.all()).some((workspace) => isSubPath(workspace.path, path))
    if (!isPart && !name.startsWith('.')) await this.rememberWorkspace({ path, name })
  }

  async remove(path: string): Promise<void> {
    await this.list.remove(path).catch(() => {}) // the error is logged, and a stale entry does no harm
    this.notifyWindows()
  }

  async clear(): Promise<void> {
    await this.list.clear()
    this.notifyWindows()
  }

  private notifyWindows(): void {
    const { bridge, shell, redrawMenus } = this.services
    redrawMenus()
    for (const window of shell.windows()) bridge.send(window, 'workspace', 'onRecentUpdated')
  }
}
