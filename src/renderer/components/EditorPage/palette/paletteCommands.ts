/*
 * Builds the list of commands that the palette can offer from three sources: a fixed table, the
 * window's menus and the actions of the active editor. The sources overlap, so a menu item is left
 * out when the table or an editor action already covers it. The list is put together anew on each
 * call, because menus, labels and supported actions change while the program runs. Importing the
 * module also starts the watching of the menus, so hostApi must exist by then.
 */
import { showToast } from '../../controls/overlays/Toast'
import { EDITOR_COMMANDS } from '../commands/editorCommands'
import { activeEditor, MENU_ACTION_MAP, runEditorAction } from '../editor/editorActions'
import { OPENS_PALETTE } from '../editor/customActions'
import { refreshTree } from '../explorer/tree/useTree'
import { useLayout } from '../layout/useLayout'
import { isAutoSaveOn } from '../tabs/autoSave'
import { closeAllTabs } from '../tabs/closeTabs'
import { clearTerminal } from '../terminals/terminals'
import { activeTab } from '../tabs/useTabs'
import type { PaletteCommand } from '../layout/pickList'
import { watchMenus, menuCommands } from './menuCommands'

/**
 * Shared by the two entries that lead to the search, so that both show the same shortcut.
 */
const SEARCH_KEYS = 'CmdOrCtrl+Shift+F'

/** In the order in which they are listed before the user types anything. */
const PALETTE_COMMANDS: PaletteCommand[] = [
  {
    id: 'file.open',
    label: '打开文件…',
    category: '文件',
    keys: 'CmdOrCtrl+O',
    run: EDITOR_COMMANDS['file:open'],
  },
  {
    id: 'file.openFolder',
    label: '打开文件夹…',
    category: '文件',
    // The wrapper passes no arguments on. It is also a function of its own, so isOffered cannot
    // match this entry by its run function, but only by its label.
    run: () => EDITOR_COMMANDS['file:open-folder'](),
  },
  {
    id: 'file.save',
    label: '保存',
    category: '文件',
    keys: 'CmdOrCtrl+S',
    // The tab is looked up when the command runs, not when the list is built, so without an active
    // tab the user gets a message instead of a save.
    run: () => (activeTab() ? EDITOR_COMMANDS['file:save']() : showToast('⚠️ 没有打开的文件')),
  },
  { id: 'file.refreshTree', label: '刷新文件树', category: '文件', run: refreshTree },
  { id: 'file.closeAll', label: '关闭全部标签页', category: '文件', run: closeAllTabs },
  {
    id: 'editor.toggleAutoSave',
    // A getter, so that the wording follows the setting at each read. Copying the entry with a
    // spread would freeze the label at its value at that moment.
    get label() {
      return `${isAutoSaveOn() ? '关闭' : '开启'}自动保存（失焦时保存）`
    },
    category: '文件',
    run: EDITOR_COMMANDS['file:toggle-auto-save'],
  },
  { id: 'view.explorer', label: '资源管理器', category: '视图', run: EDITOR_COMMANDS['view:explorer'] },
  {
    id: 'view.search',
    label: '搜索',
    category: '视图',
    keys: SEARCH_KEYS,
    run: EDITOR_COMMANDS['view:search'],
  },
  { id: 'view.scm', label: '源代码管理', category: '视图', run: EDITOR_COMMANDS['view:scm'] },
  { id: 'view.run', label: '运行和调试', category: '视图', run: EDITOR_COMMANDS['view:run'] },
  { id: 'view.extensions', label: '扩展', category: '视图', run: EDITOR_COMMANDS['view:extensions'] },
  {
    id: 'view.toggleSidebar',
    // Read from the layout at each access, for the same reason as the auto-save label.
    get label() {
      return useLayout.getState().hideExplorer ? '显示侧栏' : '隐藏侧栏'
    },
    category: '视图',
    keys: 'CmdOrCtrl+B',
    run: EDITOR_COMMANDS['window:toggle-sidebar'],
  },
  {
    id: 'search.inFiles',
    label: '在工作区文件中搜索',
    category: '搜索',
    keys: SEARCH_KEYS,
    run: EDITOR_COMMANDS['edit:find-in-files'],
  },
  {
    id: 'run.currentFile',
    label: '运行当前文件',
    category: '运行',
    run: EDITOR_COMMANDS['run:current-file'],
  },
  {
    id: 'terminal.runTask',
    label: '运行任务…',
    category: '运行',
    keys: 'CmdOrCtrl+Shift+B',
    run: EDITOR_COMMANDS['terminal:run-task'],
  },
  {
    id: 'view.webPreview',
    label: '预览当前网页',
    category: '运行',
    run: EDITOR_COMMANDS['view:web-preview'],
  },
  { id: 'git.refresh', label: '刷新源代码管理状态', category: 'Git', run: EDITOR_COMMANDS['git:refresh'] },
  { id: 'git.stageAll', label: '暂存所有更改', category: 'Git', run: EDITOR_COMMANDS['git:stage-all'] },
  {
    id: 'git.unstageAll',
    label: '取消暂存所有更改',
    category: 'Git',
    run: EDITOR_COMMANDS['git:unstage-all'],
  },
  { id: 'git.commit', label: '提交', category: 'Git', run: EDITOR_COMMANDS['git:commit'] },
  { id: 'git.pull', label: '拉取', category: 'Git', run: EDITOR_COMMANDS['git:pull'] },
  { id: 'git.push', label: '推送', category: 'Git', run: EDITOR_COMMANDS['git:push'] },
  { id: 'git.init', label: '初始化仓库', category: 'Git', run: EDITOR_COMMANDS['git:init'] },
  { id: 'run.start', label: '启动调试', category: '运行', keys: 'F5', run: EDITOR_COMMANDS['run:start'] },
  {
    id: 'run.toggleBreakpoint',
    label: '切换断点',
    category: '运行',
    keys: 'F9',
    run: EDITOR_COMMANDS['run:toggle-breakpoint'],
  },
  { id: 'run.panel', label: '打开运行和调试面板', category: '运行', run: EDITOR_COMMANDS['view:run'] },
  { id: 'terminal.clear', label: '清空终端', category: '终端', run: clearTerminal },
  {
    id: 'terminal.reveal',
    label: '显示终端面板',
    category: '终端',
    run: EDITOR_COMMANDS['view:terminal'],
  },
]

/** Returns the palette's own commands, the menu's items and the editor's actions for the open text. */
export function paletteCommands(): PaletteCommand[] {
  const editor = activeEditor()
  // Without an editor, or with one that holds no text, there are no actions to offer.
  const actions = editor?.getModel() ? editor.getSupportedActions() : []
  // Leaves out the action that opens the palette, which would be pointless inside it.
  const others = actions.filter(({ id }) => id !== OPENS_PALETTE)
  // Tells whether a menu item would repeat another entry. A match by function catches items with a
  // different label: one with the command view:scm is dropped because view.scm runs the same
  // function. A match by label also works for items that have no command.
  const isOffered = ({ label, command = '' }: ReturnType<typeof menuCommands>[number]) => {
    const run = (EDITOR_COMMANDS as Record<string, unknown>)[command]
    // The editor action that does the same as the menu command. It counts only if the editor
    // supports it now, so with no text open such a mapping does not hide the menu item.
    const action = (MENU_ACTION_MAP as Record<string, string>)[command]
    return (
      PALETTE_COMMANDS.some((known) => known.run === run || known.label === label) ||
      others.some(({ id }) => id === action) ||
      PALETTE_LISTS.has(command)
    )
  }
  // The order matters: commandEntries keeps it for an empty query, and for equal scores otherwise,
  // and cuts the list after 80 rows.
  return [
    ...PALETTE_COMMANDS,
    ...menuCommands().filter((entry) => !isOffered(entry)),
    ...others.map(({ id, label }) => ({ id, label, category: '编辑器', run: () => runEditorAction(id) })),
  ]
}

/** Commands that open the palette itself. */
const PALETTE_LISTS: ReadonlySet<string> = new Set(['view:command-palette', 'view:quick-open'])

// Runs once, when the module is loaded, so that the menus are being collected before anyone asks
// for the commands.
watchMenus()
