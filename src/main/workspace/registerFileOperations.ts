import { basename, join } from 'node:path'
import { operationResult } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import type { DesktopShell } from '../desktop/DesktopShell'
import { userDataFolder } from '../base/program/appFolders'
import { absolutePath } from './folders/pathRules'
import { readText } from './files/readText'
import { saveText } from './history/saveText'
import { RecentList } from './folders/RecentList'

const textFiles = 'txt json js ts jsx tsx html css md py go java rb yaml yml xml csv log'.split(' ')

interface Services {
  shell: DesktopShell
  signedInUser(): Promise<string>
  redrawMenus(): unknown
}

/** Registers `file.*`, which opens and saves single files by dialogs. Returns the list of recent files. */
export function registerFileOperations(
  bridge: Bridge,
  { shell, signedInUser, redrawMenus }: Services,
): RecentList {
  const recent = new RecentList(join(userDataFolder(), 'recent-files.json'), signedInUser)
  const remember = async (path: string) => {
    await recent.add(path).catch(() => {}) // the error is logged, and the file itself is saved
    redrawMenus()
  }
  const save = async (path: string, content: string) => {
    const version = await saveText(absolutePath(path), content)
    await remember(path)
    return version
  }

  bridge.handle('file', {
    async open() {
      const path = await shell.chooseFile({
        title: '打开文件',
        filters: [
          { name: '文本文件', extensions: textFiles },
          { name: '所有文件', extensions: ['*'] },
        ],
      })
      if (path === null) return null
      const text = await readText(path)
      await remember(path)
      return { path, name: basename(path), ...text }
    },
    save: (path, content) => operationResult(() => save(path, content)),
    async saveAs(content, name = 'untitled.txt') {
      const path = await shell.chooseSavePath({ title: '另存为', defaultPath: name })
      if (path === null) return null
      return { path, name: basename(path), version: await save(path, content) }
    },
    clearRecent: () => recent.clear(),
  })
  return recent
}
