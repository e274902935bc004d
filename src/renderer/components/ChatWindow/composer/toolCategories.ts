/** What the modes say of their tools, by category. */
export const TOOL_CATEGORIES = {
  file_search: '搜索并查看项目文件',
  file_edit: '创建、更新或删除文件和规则',
  shell: '在终端中运行 Shell 命令',
  web: '访问网页内容与预览',
  skill: 'Skill 相关工具',
  misc: '其他未分类工具',
} as const
