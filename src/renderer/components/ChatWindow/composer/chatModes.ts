import { changeConversation } from '../../../stores/conversations/conversationStore'

/** Descriptions of the tool categories, which are shown for each mode. */
export const TOOL_CATEGORIES = {
  file_search: '搜索并查看项目文件',
  file_edit: '创建、更新或删除文件和规则',
  shell: '在终端中运行 Shell 命令',
  web: '访问网页内容与预览',
  skill: 'Skill 相关工具',
  misc: '其他未分类工具',
} as const

/** The conversation modes: answers only, or work by the agent. */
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

/** Sets the conversation's mode. Choosing the planning mode again also turns the confirmation of plans on again. */
export const chooseMode = (conversationId: string, mode: string): void =>
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    mode,
    agentId: undefined,
    approvesPlans: false,
  }))
