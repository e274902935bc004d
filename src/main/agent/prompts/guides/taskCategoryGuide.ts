import { buildProjectStructureGuide } from './projectStructureGuide'

const TASK_CATEGORY_RULES: Record<string, string[]> = {
  'doc-gen': [
    '文档就是最终交付物：结构完整、章节清楚，格式专业并适合任务（标题层级、表格、列表），不交半成品。',
    '准确优先：关键数据、事实和引用必须真实；拿不准的内容要标明，或说明是怎样推断的。',
    '遵守该类文档的规范（论文要有引言、方法和结论，合同按条款书写），一次写完。',
    '写完后读取或打开文件，确认它可用，格式和编码正确。',
  ],
  'code-task': [
    '目录、源码和 package.json 一就绪就安装依赖（按锁文件选择 npm、pnpm 或 yarn），不要等到报错才装。',
    '改动涉及 package.json（新增或升级依赖、插件、构建工具）时，先安装，再运行构建、测试或启动命令，确认改动真正生效。',
    '安装超时或失败时：换包管理器（pnpm 或 yarn）、换镜像，或用框架的 npx 命令绕过本地 node_modules。',
  ],
  // What holds for work with tools in general is in the principles.
  'tool-task': [],
}

const complexRule =
  '本任务复杂度较高：拆分成可独立验证的小步骤逐步推进，每步完成后确认结果再继续，避免一次性大改后难以定位问题。'
const complexFrom = 4

/** How a task of its kind is done well, with the usual layout of a project that the goal wants made. */
export function buildTaskCategoryGuide(category: string, complexityLevel: number, goal: string): string {
  const rules = Object.hasOwn(TASK_CATEGORY_RULES, category) ? TASK_CATEGORY_RULES[category] : undefined
  if (!rules) return ''
  const all = complexityLevel >= complexFrom ? [...rules, complexRule] : rules
  const lines = all.map((rule, at) => `${at + 1}. ${rule}`)
  const guide = lines.length > 0 ? [`## 任务类型要点（${category}）`, ...lines].join('\n') : ''
  return [guide, buildProjectStructureGuide(goal)].filter(Boolean).join('\n\n')
}
