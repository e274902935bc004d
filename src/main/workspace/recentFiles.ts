import { basename, join } from 'node:path'
import type { OpenedFile } from '../../shared/hostApi/file'
import type { RecentWorkspace } from '../../shared/hostApi/workspace'
import type { DesktopShell } from '../shell/DesktopShell'
import { userDataFolder } from '../system/appFolders'
import { absolutePath } from './entryActions'
import { readText, writeText } from './fileText'
import { RecentList } from './recentList'

const textFiles = 'txt json js ts jsx tsx html css md py go java rb yaml yml xml csv log'.split(' ')

/** The files that the user opens and saves by a dialog or from the menu's list. */
export class RecentFiles {
  private readonly list = new RecentList(join(userDataFolder(), 'recent-files.json'))

  /** `redrawMenus`: menus list the recent files. */
  constructor(
    private readonly shell: DesktopShell,
    private readonly redrawMenus: () => unknown,
  ) {}

  getRecent(): Promise<RecentWorkspace[]> {
    return this.list.all()
  }

  async open(): Promise<OpenedFile | null> {
    const path = await this.shell.chooseFile({
      title: '打开文件',
      filters: [
        { name: '文本文件', extensions: textFiles },
        { name: '所有文件', extensions: ['*'] },
      ],
    })
    return path === null ? null : this.read(path)
  }

  /** Opens a file of the list again. Null when it can't be read any more; then it leaves the list. */
  async reopen(path: string): Promise<OpenedFile | null> {
    try {
      return await this.read(path)
    } catch {
      await this.list.remove(path)
      this.redrawMenus()
      return null
    }
  }

  async save(path: string, content: string): Promise<void> {
    await writeText(absolutePath(path), content)
    await this.remember(path)
  }

  async saveAs(content: string, name = 'untitled.txt'): Promise<{ path: string; name: string } | null> {
    const path = await this.shell.chooseSavePath({ title: '另存为', defaultPath: name })
    if (path === null) return null
    await this.save(path, content)
    return { path, name: basename(path) }
  }

  private async read(path: string): Promise<OpenedFile> {
    const text = await readText(path)
    await this.remember(path)
    return { path, name: basename(path), ...text }
  }

  private async remember(path: string): Promise<void> {
    await this.list.add(path).catch(() => {}) // the log has it, and the file itself is safe
    this.redrawMenus()
  }
}
