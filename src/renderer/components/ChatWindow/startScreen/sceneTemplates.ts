/*
 * Holds the templates that the scene picker offers. They are written as compact strings, which
 * `category` splits into icons and texts once, when the module is loaded, so the picker works with
 * plain objects.
 */
import type { IconName } from '../../../theme/icons'

interface Template {
  icon: IconName
  /**
   * Serves as the button's label, as its React key and as the text put into the composer, so it
   * has to be unique within its category.
   */
  text: string
}

interface SceneCategory {
  icon: IconName
  /**
   * The picker remembers the chosen category by this label, so two categories of a scene must not
   * share one.
   */
  label: string
  templates: Template[]
}

export type SceneId = 'office' | 'dev'

/** Creates a category from texts of the form "icon label". The first text is the category itself. */
const category = (...[head, ...templates]: string[]): SceneCategory => {
  // Only the first space separates: `Bot Agent 应用` gives the icon `Bot` and the text `Agent 应用`.
  // The cast bypasses the compiler, so the first word of each string has to be an existing
  // `IconName`. The default value covers a call without arguments, where `head` is undefined.
  const split = (line = '') => ({
    icon: line.split(' ', 1)[0] as IconName,
    text: line.slice(line.indexOf(' ') + 1),
  })
  const { icon, text: label } = split(head)
  return { icon, label, templates: templates.map(split) }
}

/**
 * The `Record` type requires a list for each `SceneId`, so a new scene doesn't compile until it
 * has an entry here. Its button is a separate entry in the picker's `SCENES`, which also sets the
 * order of the buttons.
 */
export const SCENE_TEMPLATES: Record<SceneId, SceneCategory[]> = {
  office: [
    category(
      'FileText 文档处理',
      'FileEdit 帮我格式化这份文档',
      'Globe 翻译这份文档',
      'ClipboardList 总结文档内容',
      'BarChart3 生成一份报告',
    ),
    category(
      'Coins 金融服务',
      'TrendingUp 分析这份财务报告',
      'BarChart3 创建财务报表',
      'Coins 计算投资回报率',
      'TrendingUp 市场趋势分析',
    ),
    category(
      'BarChart3 数据分析及可视化',
      'TrendingUp 分析这份数据',
      'TrendingDown 创建可视化图表',
      'ClipboardList 生成数据分析报告',
      'Search 数据清洗与整理',
    ),
    category(
      'Microscope 深度研究',
      'BookOpen 研究这个话题',
      'BookOpen 整理文献综述',
      'Search 深度分析行业趋势',
      'FileEdit 撰写研究报告',
    ),
    category(
      'Package 产品管理',
      'ClipboardList 撰写产品需求文档',
      'User 编写用户故事',
      'GitBranch 制定产品路线图',
      'Target 竞品分析',
    ),
    category(
      'Film 幻灯片',
      'BookMarked 创建演示文稿大纲',
      'Sparkles 优化幻灯片内容',
      'Mic 设计演讲结构',
      'Image 生成幻灯片配图建议',
    ),
    category(
      'Palette 设计',
      'Pen 生成设计规范',
      'Palette 创建配色方案',
      'Pencil 优化UI文案',
      'Ruler 设计组件库',
    ),
    category(
      'Mail 邮件编辑',
      'Mail 撰写商务邮件',
      'Inbox 回复客户邮件',
      'Newspaper 编辑新闻通讯',
      'Users 起草会议邀请',
    ),
  ],
  dev: [
    category(
      'Laptop 日常开发',
      'Zap 帮我写一个函数',
      'Wrench 重构这段代码',
      'Bug 修复这个bug',
      'Rocket 优化性能',
    ),
    category(
      'Globe 网站开发',
      'Palette 创建响应式页面',
      'Link 集成API接口',
      'Search 优化SEO',
      'Smartphone 适配移动端布局',
    ),
    category(
      'Bot Agent 应用',
      'Brain 创建一个Agent',
      'Wrench 配置工具链',
      'Zap 优化Agent性能',
      'Package 部署Agent服务',
    ),
    category(
      'Wrench Skill 开发',
      'Wrench 开发一个Skill',
      'RefreshCw 优化Skill逻辑',
      'FileEdit 编写Skill文档',
      'FlaskConical 测试Skill功能',
    ),
    category(
      'RefreshCw CI/CD',
      'Settings2 配置CI流水线',
      'Package 编写Dockerfile',
      'Rocket 自动化部署脚本',
      'Lock 添加安全检查',
    ),
    category(
      'FileEdit 文档',
      'BookOpen 生成API文档',
      'BookOpen 编写README',
      'MessageSquare 生成代码注释',
      'BookOpen 整理技术文档',
    ),
  ],
}
