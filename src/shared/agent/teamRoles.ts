/** A team role as it is shown to the user. */
export interface TeamRoleProfile {
  /**
   * Teams refer to a role by this id, so renaming a built-in one means renaming it in
   * TEAM_TEMPLATES, too: "test-engineer" stands in four of them.
   */
  id: string
  /**
   * The built-in roles have their Chinese name here and an English one in `title`.
   */
  name: string
  /**
   * May consist of several code points, such as the gear with its variation selector, so taking
   * the first character can lose a part.
   */
  emoji: string
  /**
   * Can't be derived from the id: "architect" has the title "Software Architect".
   */
  title: string
  /**
   * In the built-in roles, a short Chinese list of what the role takes care of.
   */
  description: string
  /**
   * A hex color such as #6366f1. It doesn't identify a role: the backend engineer and the code
   * reviewer share #f59e0b.
   */
  color: string
}

/** Roles that users can add to a team. Their system prompts are kept in the main process. */
export const BUILTIN_TEAM_ROLES = [
  {
    id: 'requirement-analyst',
    name: '需求分析师',
    emoji: '📋',
    title: 'Requirement Analyst',
    description: '澄清需求、拆解用户故事、验收标准',
    color: '#6366f1',
  },
  {
    id: 'product-manager',
    name: '产品经理',
    emoji: '🧭',
    title: 'Product Manager',
    description: '产品方案、功能优先级、业务流程',
    color: '#0ea5e9',
  },
  {
    id: 'project-manager',
    name: '项目经理',
    emoji: '🧑💼',
    title: 'Project Manager',
    description: '协调进度、资源优先级、把控里程碑',
    color: '#14b8a6',
  },
  {
    id: 'ui-designer',
    name: 'UI设计师',
    emoji: '🎨',
    title: 'UI Designer',
    description: '界面布局、视觉规范、交互体验',
    color: '#ec4899',
  },
  {
    id: 'frontend-engineer',
    name: '前端工程师',
    emoji: '💻',
    title: 'Frontend Engineer',
    description: '技术选型、组件结构、实现方案',
    color: '#22c55e',
  },
  {
    id: 'backend-engineer',
    name: '后端工程师',
    emoji: '⚙️',
    title: 'Backend Engineer',
    description: '接口设计、数据模型、系统架构',
    color: '#f59e0b',
  },
  {
    id: 'devops-engineer',
    name: 'DevOps工程师',
    emoji: '🚀',
    title: 'DevOps Engineer',
    description: '部署方案、CI/CD、监控运维',
    color: '#06b6d4',
  },
  {
    id: 'test-engineer',
    name: '测试工程师',
    emoji: '🧪',
    title: 'Test Engineer',
    description: '测试策略、用例设计、质量把关',
    color: '#a855f7',
  },
  {
    id: 'architect',
    name: '架构师',
    emoji: '🏛️',
    title: 'Software Architect',
    description: '技术选型、模块划分、文件依赖图与整体技术方案',
    color: '#8b5cf6',
  },
  {
    id: 'code-reviewer',
    name: '代码审查员',
    emoji: '🕵️',
    title: 'Code Reviewer',
    description: '语法/逻辑/依赖/安全多维审查，产出行级修改建议与三态结论',
    color: '#f59e0b',
  },
] as const satisfies readonly TeamRoleProfile[]

/**
 * A team holds only the ids of its roles; their names and colors have to be looked up by id. The
 * ids are plain strings, so the compiler doesn't notice a mistyped one. A built-in role need not
 * belong to a template: "architect" and "code-reviewer" are in none.
 */
export interface TaskTeam {
  /** The template's id when the team was made from a template. */
  id: string
  name: string
  /**
   * The templates name their roles or the number of them here, so the text must change along with
   * `roleIds`: "all-round" speaks of 8 roles and lists eight.
   */
  description?: string
  /** In working order. */
  roleIds: readonly string[]
}

/** The first template is the default team. */
export const TEAM_TEMPLATES: readonly TaskTeam[] = [
  {
    id: 'fullstack-dev',
    name: '全栈开发',
    description: '需求 → 前端 → 后端 → 测试，覆盖研发全流程',
    roleIds: ['requirement-analyst', 'frontend-engineer', 'backend-engineer', 'test-engineer'],
  },
  {
    id: 'product-design',
    name: '产品设计',
    description: '需求分析 + 产品方案 + UI 设计，专注产品体验',
    roleIds: ['requirement-analyst', 'product-manager', 'ui-designer'],
  },
  {
    id: 'all-round',
    name: '全能团队',
    description: '8 个角色全员协作，什么任务都能干',
    roleIds: [
      'requirement-analyst',
      'product-manager',
      'project-manager',
      'ui-designer',
      'frontend-engineer',
      'backend-engineer',
      'devops-engineer',
      'test-engineer',
    ],
  },
  {
    id: 'frontend-focus',
    name: '前端专项',
    description: 'UI 设计 + 前端开发 + 测试，专注界面与交互',
    roleIds: ['ui-designer', 'frontend-engineer', 'test-engineer'],
  },
  {
    id: 'backend-ops',
    name: '后端运维',
    description: '后端 + 部署 + 测试，服务端与上线保障',
    roleIds: ['backend-engineer', 'devops-engineer', 'test-engineer'],
  },
  {
    id: 'research-doc',
    name: '调研写作',
    description: '需求梳理 + 产品 + 项目，适合调研与文档产出',
    roleIds: ['requirement-analyst', 'product-manager', 'project-manager'],
  },
]
