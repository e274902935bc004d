/*
 * Arranges the shared menu parts into the file, edit, view and help menus of a window that shows
 * the chat. The recent list gets just the folders here, while the editor's menu also passes the
 * recent files, which the code editor opens.
 */
import type { MenuState } from '../../../shared/hostApi/window'
import type { MenuTemplate } from '../DesktopShell'
import { menuParts, type MenuActions, type Recent } from './menuParts'

export function buildChatMenu(state: MenuState, recent: Recent, act: MenuActions): MenuTemplate {
  const parts = menuParts(state, recent, act)
  const { command, openFolder, quit, editing, sidebar, size, help } = parts
  return [
    {
      label: '文件',
      items: [
        command('新建对话', 'file:new-chat', { keys: 'CmdOrCtrl+N' }),
        { ...openFolder, keys: 'CmdOrCtrl+O' },
        parts.openRecent(parts.recentFolders),
        'separator',
        command('设置', 'file:settings', { keys: 'CmdOrCtrl+,' }),
        'separator',
        quit,
      ],
    },
    { label: '编辑', items: editing },
    { label: '视图', items: [sidebar, 'separator', ...size] },
    help,
  ]
}
