/**
 * Holds a fixed list of skills and turns chosen ids into a section of text for a chat question. An
 * entry's name and description are therefore read in two ways: as data of the catalogue, and word
 * for word in that text. Ids are the only link between a choice and its entry, so a choice is kept
 * as a list of ids and looked up here when the text is built.
 */
interface CatalogSkill {
  /**
   * Must be unique and stay the same: an id that no longer matches an entry is silently left out
   * of the question's text.
   */
  id: string
  /**
   * Not a key: two entries may share an icon, as 'Globe' and 'Theater' show.
   */
  icon: string
  name: string
  /**
   * Goes into the question unchanged, so rewording it also changes what the question says about
   * the skill.
   */
  description: string
  /** Until the user has chosen. */
  installed: boolean
}

/** The quick skills of the composer. */
export const BUILTIN_SKILL_CATALOG: CatalogSkill[] = [
  {
    id: 'skill-pdf',
    icon: 'FileText',
    name: 'PDF 处理',
    description: '读取、创建、合并、拆分 PDF，支持 OCR 识别、加密解密、水印添加',
    installed: true,
  },
  {
    id: 'skill-xlsx',
    icon: 'BarChart3',
    name: '电子表格处理',
    description: '创建、编辑 Excel 文件，支持公式计算、数据清洗、图表生成、格式转换',
    installed: true,
  },
  {
    id: 'skill-pptx',
    icon: 'Palette',
    name: '演示文稿生成',
    description: '根据大纲或文档自动生成精美 PPT，支持模板定制和批量生成',
    installed: true,
  },
  {
    id: 'skill-docx',
    icon: 'FileEdit',
    name: 'Word 文档处理',
    description: '创建格式化报告、备忘录、信件，支持目录、页眉页脚、图片替换',
    installed: true,
  },
  {
    id: 'skill-js-patterns',
    icon: 'Zap',
    name: 'Modern JavaScript 模式',
    description: 'ES6+ 异步模式、解构、迭代器、函数式编程，重构和优化 JS 代码',
    installed: false,
  },
  {
    id: 'skill-ts-types',
    icon: 'Type',
    name: 'TypeScript 高级类型',
    description: '泛型、条件类型、映射类型、模板字面量类型，构建类型安全应用',
    installed: false,
  },
  {
    id: 'skill-node-backend',
    icon: 'Monitor',
    name: 'Node.js 后端模式',
    description: 'Express/Fastify 服务架构，中间件、认证鉴权、数据库集成、API 设计',
    installed: false,
  },
  {
    id: 'skill-js-testing',
    icon: 'FlaskConical',
    name: 'JavaScript 测试模式',
    description: 'Jest/Vitest 单元测试、集成测试、E2E 测试，Mock 策略与 TDD 工作流',
    installed: false,
  },
  {
    id: 'skill-browser',
    icon: 'Globe',
    name: '浏览器自动化',
    description: '打开网页、截图、提取内容、点击元素、填写表单、测试 Web 流程',
    installed: true,
  },
  {
    id: 'skill-playwright',
    icon: 'Theater',
    name: 'Playwright Web 测试',
    description: '端到端 Web 测试、表单验证、截图对比、移动端模拟、多浏览器并行',
    installed: false,
  },
  {
    id: 'skill-data-analysis',
    icon: 'TrendingUp',
    name: '数据分析助手',
    description: '连接多数据源，自动生成分析报告、可视化图表和洞察建议',
    installed: false,
  },
  {
    id: 'skill-video-summary',
    icon: 'Clapperboard',
    name: '视频抓取总结',
    description: '自动抓取 YouTube/B站视频字幕，提取核心内容生成结构化摘要',
    installed: true,
  },
  {
    id: 'skill-multimodal',
    icon: 'Theater',
    name: '多模态内容生成',
    description: '文生视频、图生视频、文生图片、文生3D、图片视频特效处理',
    installed: false,
  },
  {
    id: 'skill-article-gen',
    icon: 'Pen',
    name: '公众号文章生成',
    description: '一键将素材转化为排版精美的公众号文章，支持多平台适配',
    installed: false,
  },
  {
    id: 'skill-web-scraper',
    icon: 'Globe',
    name: '网页抓取解析',
    description: '智能抓取网页内容，支持动态渲染、分页遍历和结构化数据提取',
    installed: false,
  },
  {
    id: 'skill-email',
    icon: 'Mail',
    name: '邮件智能助手',
    description: '自动分类、摘要和草拟回复邮件，支持多语言和批量处理',
    installed: false,
  },
  {
    id: 'skill-skill-creator',
    icon: 'Wrench',
    name: 'Skill 创建器',
    description: '创建和更新自定义 Skill，扩展 Agent 能力的专业工具',
    installed: true,
  },
  {
    id: 'skill-find-skills',
    icon: 'Search',
    name: 'Skill 发现',
    description: '搜索和发现可安装的技能扩展，根据需求推荐合适的 Skill',
    installed: false,
  },
]

/** What a question in the chat says of the skills that are in use; nothing without any. */
export function describeSkills(ids: string[]): string {
  // The result follows the catalogue's order, not that of `ids`; duplicates and unknown ids have
  // no effect. For example, ['skill-xlsx', 'skill-pdf', 'gone'] gives two lines, first PDF 处理,
  // then 电子表格处理.
  const lines = BUILTIN_SKILL_CATALOG.filter(({ id }) => ids.includes(id)).map(
    ({ name, description }) => `- **${name}**：${description}`,
  )
  // Also reached when `ids` has only unknown entries. Otherwise the question would get a heading
  // with no skills under it.
  if (lines.length === 0) return ''
  // The leading blank line separates the section from the text that it is appended to.
  return `\n\n[当前启用的技能]\n${lines.join('\n')}\n请根据上述技能的能力范围来响应用户的请求。`
}
