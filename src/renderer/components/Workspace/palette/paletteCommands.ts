/*
 * Holds the fixed list of commands that the palette offers. Each entry ties a label and a category
 * to a function taken from WORKSPACE_COMMANDS. Those functions are looked up once, when this
 * module loads, so a later change to that table would not reach the list.
 */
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
    // Read anew at each access: while hideExplorer is true it gives 显示侧栏, otherwise 隐藏侧栏. A plain
    // string would keep the state from loading time. getState subscribes nothing, so a label on
    // screen changes only when its row is built again.
    get label() {
      return useLayout.getState().hideExplorer ? '显示侧栏' : '隐藏侧栏'
    },
    category: '视图',
    keys: 'CmdOrCtrl+B',
    run: WORKSPACE_COMMANDS['window:toggle-sidebar'],
  },
  { id: 'git.refresh', label: '刷新源代码管理状态', category: 'Git', run: WORKSPACE_COMMANDS['git:refresh'] },
  { id: 'git.stageAll', label: '暂存所有更改', category: 'Git', run: WORKSPACE_COMMANDS['git:stage-all'] },
  {
    id: 'git.unstageAll',
    label: '取消暂存所有更改',
    category: 'Git',
    run: WORKSPACE_COMMANDS['git:unstage-all'],
  },
  { id: 'git.commit', label: '提交', category: 'Git', run: WORKSPACE_COMMANDS['git:commit'] },
  { id: 'git.pull', label: '拉取', category: 'Git', run: WORKSPACE_COMMANDS['git:pull'] },
  { id: 'git.push', label: '推送', category: 'Git', run: WORKSPACE_COMMANDS['git:push'] },
  { id: 'git.init', label: '初始化仓库', category: 'Git', run: WORKSPACE_COMMANDS['git:init'] },
]
