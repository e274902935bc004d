interface ShortcutGroup {
  name: string
  shortcuts: [keys: string, description: string][]
}

export const SHORTCUT_GROUPS: ShortcutGroup[] = [
  {
    name: '文件',
    shortcuts: [
      ['Ctrl+N', '新建对话'],
      ['Ctrl+O', '打开文件夹'],
      ['Ctrl+,', '设置'],
      ['Ctrl+Q', '退出'],
    ],
  },
  {
    name: '编辑',
    shortcuts: [
      ['Ctrl+Z', '撤销'],
      ['Ctrl+Shift+Z', '重做'],
      ['Ctrl+X', '剪切'],
      ['Ctrl+C', '复制'],
      ['Ctrl+V', '粘贴'],
      ['Ctrl+A', '全选'],
    ],
  },
  {
    name: '窗口',
    shortcuts: [
      ['Ctrl+B', '切换侧边栏'],
      ['F11', '全屏模式'],
      ['Ctrl+=', '放大'],
      ['Ctrl+-', '缩小'],
      ['Ctrl+0', '重置缩放'],
    ],
  },
  {
    name: '对话',
    shortcuts: [
      ['Enter', '发送消息'],
      ['Shift+Enter', '换行'],
      ['Escape', '取消/关闭'],
    ],
  },
]

/** Newest first. */
export const CHANGELOG = [
  {
    version: 'v1.0.0',
    date: '2026-05-18',
    changes: ['🎉 首次发布', '⌨️ 完整快捷键支持', '📚 产品文档与帮助中心'],
  },
]
