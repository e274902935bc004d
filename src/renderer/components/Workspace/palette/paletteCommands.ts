import { WORKSPACE_COMMANDS } from '../commands/workspaceCommands'
import { useLayout } from '../layout/useLayout'
import type { PaletteCommand } from './pickFrom'

/** In the order in which they stand before anything is typed. */
export const PALETTE_COMMANDS: PaletteCommand[] = [
  {
    id: 'file.openFolder',
    label: '打开文件夹…',
    category: '文件',
    run: WORKSPACE_COMMANDS['file:open-folder'],
  },
  { id: 'view.explorer', label: '资源管理器', category: '视图', run: WORKSPACE_COMMANDS['view:explorer'] },
  {
    id: 'view.toggleSidebar',
    get label() {
      return useLayout.getState().hideExplorer ? '显示侧栏' : '隐藏侧栏'
    },
    category: '视图',
    keys: 'CmdOrCtrl+B',
    run: WORKSPACE_COMMANDS['window:toggle-sidebar'],
  },
]
