import type { MenuState } from '../../../shared/hostApi/window'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'
import type { MenuEntry, MenuItem, MenuTemplate } from '../DesktopShell'

/** The recently opened folders and files, newest first. */
export interface Recent {
  folders: RecentWorkspace[]
  files: RecentWorkspace[]
}

export interface MenuActions {
  /** Sends a command to the page, with additional data. */
  send(action: string, extra?: Record<string, unknown>): void
  openFolder(): unknown
  openRecent(workspace: RecentWorkspace): unknown
  openRecentFile(file: RecentWorkspace): unknown
  /** Only set in other windows than the main one. */
  showMainWindow?(): unknown
  toggleFullscreen(): unknown
  zoom(step: 1 | 0 | -1): unknown
  quit(): unknown
}

/** Creates the entries that both kinds of menus have in common. */
export function menuParts(state: MenuState, { folders, files }: Recent, act: MenuActions) {
  /** Creates an entry that sends a command to the page. It is disabled until the user has signed in. */
  const command = (label: string, id: string, more: Partial<MenuEntry> = {}): MenuEntry => ({
    label,
    disabled: !state.signedIn,
    ...(more.action ? {} : { command: id }),
    ...more,
  })
  const openFolder: MenuEntry = {
    label: '打开文件夹…',
    disabled: !state.signedIn,
    action: act.openFolder,
  }
  const recentFolders = folders.map((folder) => ({
    label: folder.name,
    action: () => act.openRecent(folder),
  }))
  const recentFiles = files.map((file) => ({ label: file.name, action: () => act.openRecentFile(file) }))
  const openRecent = (...groups: MenuEntry[][]): MenuEntry => {
    const items = groups
      .filter((group) => group.length > 0)
      .flatMap((group) => ['separator' as const, ...group])
    return { label: '最近打开', disabled: !state.signedIn || items.length === 0, items: items.slice(1) }
  }
  const quit: MenuItem = { label: '退出', keys: 'CmdOrCtrl+Q', action: act.quit }
  const editing: MenuItem[] = [
    { label: '撤销', keys: 'CmdOrCtrl+Z', edit: 'undo' },
    { label: '重做', keys: 'CmdOrCtrl+Shift+Z', edit: 'redo' },
    'separator',
    { label: '剪切', keys: 'CmdOrCtrl+X', edit: 'cut' },
    { label: '复制', keys: 'CmdOrCtrl+C', edit: 'copy' },
    { label: '粘贴', keys: 'CmdOrCtrl+V', edit: 'paste' },
    { label: '全选', keys: 'CmdOrCtrl+A', edit: 'selectAll' },
  ]
  const sidebar = command(state.sidebarVisible ? '隐藏侧边栏' : '显示侧边栏', 'window:toggle-sidebar', {
    keys: 'CmdOrCtrl+B',
  })
  const size: MenuItem[] = [
    { label: '放大', keys: 'CmdOrCtrl+=', action: () => act.zoom(1) },
    { label: '缩小', keys: 'CmdOrCtrl+-', action: () => act.zoom(-1) },
    { label: '实际大小', keys: 'CmdOrCtrl+0', action: () => act.zoom(0) },
    'separator',
    {
      label: state.fullscreen ? '退出全屏' : '全屏',
      keys: state.isDebugging ? undefined : 'F11',
      action: act.toggleFullscreen,
    },
  ]
  const help: MenuTemplate[number] = {
    label: '帮助',
    items: [
      command('新手引导', 'help:onboarding'),
      command('产品文档', 'help:docs'),
      command('快捷键参考', 'help:shortcuts'),
      command('API 文档', 'help:api'),
      'separator',
      command('更新日志', 'help:changelog'),
      command('检测更新', 'help:check-updates'),
      command('版本信息', 'help:version'),
    ],
  }
  return { command, openFolder, openRecent, recentFolders, recentFiles, quit, editing, sidebar, size, help }
}
