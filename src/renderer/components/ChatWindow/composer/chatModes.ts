/** How a conversation goes on: by answers alone, or by the agent. */
export const CHAT_MODES = [
  {
    id: 'chat',
    label: '对话',
    icon: 'MessageSquare',
    desc: '纯问答，不修改代码',
    toolCategories: ['file_search', 'web', 'skill', 'misc'],
  },
  {
    id: 'craft',
    label: '智能体',
    icon: 'Wrench',
    desc: 'AI 自主分阶段执行（理解→规划→执行→验证）',
    toolCategories: ['file_search', 'file_edit', 'shell', 'web', 'skill', 'misc'],
  },
  {
    id: 'plan',
    label: '规划',
    icon: 'ClipboardList',
    desc: '先规划后执行',
    toolCategories: ['file_search', 'web', 'skill'],
  },
] as const
