/*
 * Describes the editor window's menu as plain data, where a command pairs a label with an action
 * name and optional keys. The parts shared with the chat menu are built once from the state, the
 * recent entries and the actions, and then handed to helpers that lay out the larger menus.
 * Nothing is updated later: if the state changes, for example because debugging starts, the whole
 * menu has to be built again.
 */
import type { MenuState } from '../../../shared/hostApi/window'
import type { MenuTemplate } from '../DesktopShell'
import { menuParts, type MenuActions, type Recent } from './menuParts'

/**
 * Each pair holds the value sent to the page and the label shown for it. The order here is the
 * order in the menu.
 */
const THEMES = [
  ['dark', '深色'],
  ['light', '浅色'],
  ['high-contrast', '高对比度'],
] as const

/** Builds the menu of a window that shows the code editor. */
export function buildEditorMenu(state: MenuState, recent: Recent, act: MenuActions): MenuTemplate {
  const parts = menuParts(state, recent, act)
  const { command, sidebar, size, help } = parts
  // The action view:toggle-panel appears in both the view and the terminal menu with the same
  // keys, under different labels. Change its name or keys in both places.
  return [
    fileMenu(parts, state, act),
    {
      label: '编辑',
      items: [
        ...parts.editing,
        'separator',
        command('查找', 'edit:find', { keys: 'CmdOrCtrl+F' }),
        command('替换', 'edit:replace', { keys: 'CmdOrCtrl+H' }),
        command('在文件中查找', 'edit:find-in-files', { keys: 'CmdOrCtrl+Shift+F' }),
        command('在文件中替换', 'edit:replace-in-files', { keys: 'CmdOrCtrl+Shift+H' }),
        'separator',
        command('格式化文档', 'edit:format', { keys: 'Alt+Shift+F' }),
      ],
    },
    selectionMenu(parts),
    {
      label: '视图',
      items: [
        command('命令面板…', 'view:command-palette', { keys: 'CmdOrCtrl+Shift+P' }),
        command('快速打开…', 'view:quick-open', { keys: 'CmdOrCtrl+P' }),
        'separator',
        command('资源管理器', 'view:explorer', { keys: 'CmdOrCtrl+Shift+E' }),
        command('搜索', 'view:search'),
        command('源代码管理', 'view:scm', { keys: 'CmdOrCtrl+Shift+G' }),
        command('运行和调试', 'view:run', { keys: 'CmdOrCtrl+Shift+D' }),
        command('扩展', 'view:extensions', { keys: 'CmdOrCtrl+Shift+X' }),
        'separator',
        command('问题', 'view:problems', { keys: 'CmdOrCtrl+Shift+M' }),
        command('输出', 'view:output', { keys: 'CmdOrCtrl+Shift+U' }),
        command('调试控制台', 'view:debug-console', { keys: 'CmdOrCtrl+Shift+Y' }),
        command('终端', 'view:terminal', { keys: 'CmdOrCtrl+`' }),
        command('切换面板', 'view:toggle-panel', { keys: 'CmdOrCtrl+J' }),
        sidebar,
        'separator',
        command('单栏', 'window:split-none'),
        command('左右拆分', 'window:split-vertical', { keys: 'CmdOrCtrl+\\' }),
        command('上下拆分', 'window:split-horizontal'),
        command('自动换行', 'view:word-wrap', { keys: 'Alt+Z' }),
        'separator',
        ...size,
      ],
    },
    goMenu(parts),
    runMenu(parts, state),
    {
      label: '终端',
      items: [
        command('新建终端', 'terminal:new', { keys: 'CmdOrCtrl+Shift+`' }),
        command('拆分终端', 'terminal:split', { keys: 'CmdOrCtrl+Shift+5' }),
        command('隐藏终端面板', 'view:toggle-panel', { keys: 'CmdOrCtrl+J' }),
        'separator',
        command('运行任务...', 'terminal:run-task', { keys: 'CmdOrCtrl+Shift+B' }),
        command('运行当前文件', 'run:current-file'),
      ],
    },
    help,
  ]
}

/**
 * Derived from the function, so the helpers below follow its changes without a second declaration.
 */
type Parts = ReturnType<typeof menuParts>

/**
 * Themes can be chosen only when signed in. The item that shows the main window appears only if
 * act has such an action, which WindowMenus leaves out for the main window itself.
 */
function fileMenu(parts: Parts, { signedIn, autoSave }: MenuState, act: MenuActions): MenuTemplate[number] {
  // Unlike in the chat menu, openFolder isn't given CmdOrCtrl+O here, because that key opens a
  // single file in the editor.
  const { command, openFolder, quit } = parts
  // The themes share one action name, so each brings its own action to add its value: choosing the
  // second one sends file:theme with the theme "light".
  const themes = THEMES.map(([theme, label]) =>
    command(label, 'file:theme', { action: () => act.send('file:theme', { theme }) }),
  )
  return {
    label: '文件',
    items: [
      command('新建文件', 'file:new', { keys: 'CmdOrCtrl+N' }),
      command('打开文件…', 'file:open', { keys: 'CmdOrCtrl+O' }),
      openFolder,
      parts.openRecent(parts.recentFolders, parts.recentFiles),
      'separator',
      command('保存', 'file:save', { keys: 'CmdOrCtrl+S' }),
      command('另存为…', 'file:save-as', { keys: 'CmdOrCtrl+Shift+S' }),
      command('全部保存', 'file:save-all', { keys: 'CmdOrCtrl+Alt+S' }),
      command('自动保存', 'file:toggle-auto-save', { isChecked: autoSave }),
      'separator',
      command('设置', 'file:settings', { keys: 'CmdOrCtrl+,' }),
      { label: '主题', disabled: !signedIn, items: themes },
      'separator',
      command('关闭文件', 'file:close', { keys: 'CmdOrCtrl+W' }),
      command('重新打开关闭的文件', 'file:reopen', { keys: 'CmdOrCtrl+Shift+T' }),
      command('关闭文件夹', 'file:close-workspace'),
      'separator',
      ...(act.showMainWindow ? [{ label: '显示主窗口', action: act.showMainWindow }] : []),
      quit,
    ],
  }
}

/** Keys with `keysPass` are handled by the code editor itself, since they have another meaning in text fields. */
function selectionMenu({ command }: Parts): MenuTemplate[number] {
  // All four items with keys set `keysPass` here. A new item whose keys also do something in text
  // fields needs it too.
  return {
    label: '选择',
    items: [
      command('扩大选择', 'selection:expand', { keys: 'Alt+Shift+→', keysPass: true }),
      command('缩小选择', 'selection:shrink', { keys: 'Alt+Shift+←', keysPass: true }),
      command('选择当前行', 'selection:select-line', { keys: 'CmdOrCtrl+L', keysPass: true }),
      'separator',
      command('在上方添加光标', 'selection:add-cursor-above'),
      command('在下方添加光标', 'selection:add-cursor-below'),
      command('在行尾添加光标', 'selection:add-cursors-line-ends', { keys: 'Alt+Shift+I', keysPass: true }),
      command('列选择模式', 'selection:column-mode'),
      'separator',
      command('按升序排列行', 'selection:sort-lines'),
      command('删除行尾空格', 'selection:trim-whitespace'),
      command('转换为大写', 'selection:uppercase'),
      command('转换为小写', 'selection:lowercase'),
      command('转换为首字母大写', 'selection:titlecase'),
    ],
  }
}

/**
 * Lists the ways to move through the code. None of these keys has `keysPass`, so they aren't left
 * to the editor as those of the selection menu are. The menu doesn't depend on the state. F8 and
 * Shift+F8 form a pair for the next and the previous problem.
 */
function goMenu({ command }: Parts): MenuTemplate[number] {
  return {
    label: '转到',
    items: [
      command('后退', 'go:back'),
      command('前进', 'go:forward'),
      command('上次编辑的位置', 'go:last-edit'),
      'separator',
      command('文件中的符号…', 'go:symbol-in-file', { keys: 'CmdOrCtrl+Shift+O' }),
      command('工作区中的符号…', 'go:symbol-in-workspace'),
      command('行…', 'go:line', { keys: 'CmdOrCtrl+G' }),
      command('对应的括号', 'go:bracket', { keys: 'CmdOrCtrl+Shift+\\' }),
      'separator',
      command('定义', 'go:definition', { keys: 'F12' }),
      command('声明', 'go:declaration'),
      command('类型定义', 'go:type-definition'),
      command('实现', 'go:implementation', { keys: 'CmdOrCtrl+F12' }),
      command('引用', 'go:references', { keys: 'Shift+F12' }),
      'separator',
      command('下一个问题', 'go:next-problem', { keys: 'F8' }),
      command('上一个问题', 'go:previous-problem', { keys: 'Shift+F8' }),
    ],
  }
}

/** Builds the menu for running programs. The same key starts a program and continues a paused one. */
function runMenu({ command }: Parts, { signedIn, isDebugging }: MenuState): MenuTemplate[number] {
  // Spread into the items that need a running session. They are enabled only if the user is signed
  // in and debugging: signed in without a session still gives disabled: true. Starting, running
  // without debugging and breakpoints don't use it, so they remain available before a session
  // exists.
  const session = { disabled: !signedIn || !isDebugging }
  // The first item changes its label but sends run:start either way, so the receiver has to tell
  // starting from continuing by its own state.
  return {
    label: '运行',
    items: [
      command(isDebugging ? '继续' : '启动调试', 'run:start', { keys: 'F5' }),
      command('不调试直接运行', 'run:without-debug', { keys: 'CmdOrCtrl+F5' }),
      command('暂停', 'run:pause', { keys: 'F6', ...session }),
      command('停止调试', 'run:stop', { keys: 'Shift+F5', ...session }),
      command('重启调试', 'run:restart', { keys: 'CmdOrCtrl+Shift+F5', ...session }),
      'separator',
      command('单步跳过', 'run:step-over', { keys: 'F10', ...session }),
      command('单步进入', 'run:step-into', { keys: 'F11', ...session }),
      command('单步跳出', 'run:step-out', { keys: 'Shift+F11', ...session }),
      'separator',
      command('切换断点', 'run:toggle-breakpoint', { keys: 'F9' }),
      'separator',
      command('添加配置...', 'run:add-config'),
      command('打开配置 (launch.json)', 'run:open-configs'),
    ],
  }
}
