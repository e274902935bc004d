/** The keys of the chat's input field. All other shortcuts are in the window's menu. */
export const CHAT_KEYS: [keys: string, description: string][] = [
  ['Enter', '发送消息'],
  ['Shift+Enter', '换行'],
  ['@', '引用文件、Git 变更等'],
  ['/', '选择技能'],
  ['Escape', '取消/关闭'],
]

/** The newest version first. */
export const CHANGELOG = [
  {
    version: 'v1.0.0',
    date: '2026-05-18',
    changes: [
      '🎉 首次发布',
      '🧑‍💻 代码编辑器：终端、Git、调试、搜索',
      '🧩 技能与插件',
      '⏰ 自动化：按计划运行任务',
      '⌨️ 完整快捷键支持',
      '📚 产品文档与帮助中心',
    ],
  },
]
