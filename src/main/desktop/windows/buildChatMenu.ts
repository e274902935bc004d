import type { MenuState } from '../../../shared/hostApi/window'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'
import type { MenuItem, MenuTemplate } from '../DesktopShell'

interface ChatMenuActions {
  /** Tells the page of a command; the other fields go with it. */
  send(action: string, extra?: Record<string, unknown>): void
  openFolder(): unknown
  openRecent(workspace: RecentWorkspace): unknown
  toggleFullscreen(): unknown
  zoom(step: 1 | 0 | -1): unknown
  quit(): unknown
}

export function buildChatMenu(
  state: MenuState,
  recent: RecentWorkspace[],
  act: ChatMenuActions,
): MenuTemplate {
  const disabled = !state.signedIn
  const recentItems: MenuItem[] = recent.map((workspace) => ({
    label: workspace.name,
    action: () => act.openRecent(workspace),
  }))
  return [
    {
      label: '文件',
      items: [
        { label: '新建对话', keys: 'CmdOrCtrl+N', disabled, action: () => act.send('file:new-chat') },
        { label: '打开文件夹…', keys: 'CmdOrCtrl+O', disabled, action: () => act.openFolder() },
        { label: '最近打开', disabled: disabled || recent.length === 0, items: recentItems },
        'separator',
        { label: '设置', keys: 'CmdOrCtrl+,', disabled, action: () => act.send('file:settings') },
        'separator',
        { label: '退出', keys: 'CmdOrCtrl+Q', action: () => act.quit() },
      ],
    },
    {
      label: '编辑',
      items: [
        { label: '撤销', keys: 'CmdOrCtrl+Z', edit: 'undo' },
        { label: '重做', keys: 'CmdOrCtrl+Shift+Z', edit: 'redo' },
        'separator',
        { label: '剪切', keys: 'CmdOrCtrl+X', edit: 'cut' },
        { label: '复制', keys: 'CmdOrCtrl+C', edit: 'copy' },
        { label: '粘贴', keys: 'CmdOrCtrl+V', edit: 'paste' },
        { label: '全选', keys: 'CmdOrCtrl+A', edit: 'selectAll' },
      ],
    },
    {
      label: '视图',
      items: [
        {
          label: state.sidebarVisible ? '隐藏侧边栏' : '显示侧边栏',
          keys: 'CmdOrCtrl+B',
          disabled,
          action: () => act.send('window:toggle-sidebar'),
        },
        'separator',
        { label: '放大', keys: 'CmdOrCtrl+=', action: () => act.zoom(1) },
        { label: '缩小', keys: 'CmdOrCtrl+-', action: () => act.zoom(-1) },
        { label: '实际大小', keys: 'CmdOrCtrl+0', action: () => act.zoom(0) },
        'separator',
        { label: state.fullscreen ? '退出全屏' : '全屏', keys: 'F11', action: () => act.toggleFullscreen() },
      ],
    },
    {
      label: '帮助',
      items: [
        { label: '新手引导', disabled, action: () => act.send('help:onboarding') },
        { label: '产品文档', disabled, action: () => act.send('help:docs') },
        { label: '快捷键参考', disabled, action: () => act.send('help:shortcuts') },
        { label: 'API 文档', disabled, action: () => act.send('help:api') },
        'separator',
        { label: '更新日志', disabled, action: () => act.send('help:changelog') },
        { label: '检测更新', disabled, action: () => act.send('help:check-updates') },
        { label: '版本信息', disabled, action: () => act.send('help:version') },
      ],
    },
  ]
}
