import type { MenuState } from '../../../shared/hostApi/window'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'
import type { MenuTemplate } from '../DesktopShell'
import { menuParts, type MenuActions } from './menuParts'

export function buildChatMenu(state: MenuState, recent: RecentWorkspace[], act: MenuActions): MenuTemplate {
  const { command, openFolder, openRecent, quit, editing, sidebar, size, help } = menuParts(
    state,
    recent,
    act,
  )
  return [
    {
      label: '文件',
      items: [
        command('新建对话', 'file:new-chat', { keys: 'CmdOrCtrl+N' }),
        { ...openFolder, keys: 'CmdOrCtrl+O' },
        openRecent,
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
