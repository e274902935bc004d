import { BUILTIN_TEAM_ROLES, type TeamRoleProfile } from '../../../shared/agent/teamRoles'

/** A team role with its instructions for the model. */
export interface TeamRole extends TeamRoleProfile {
  systemPrompt: string
  /** The result that a custom role must deliver. */
  deliverablePrompt?: string
}

const duties: Record<(typeof BUILTIN_TEAM_ROLES)[number]['id'], string> = {
  'requirement-analyst':
    '弄清目标和范围，列出功能点和优先级，为每个功能点写出可以客观检查的验收标准，指出风险和你所作的假设。',
  'product-manager': '从用户的价值判断做什么、不做什么，定下先后和核心流程，修正或补充前面的需求分析。',
  'project-manager': '把已有的意见收敛成可以执行的计划：谁先做什么，依赖和风险在哪里，怎样应对。',
  'ui-designer': '定下界面的结构、布局和交互，给出颜色、字体和间距的具体数值，顾及易用和无障碍。',
  'frontend-engineer': '实现界面和交互：直接在工作区写代码，并运行确认可用。',
  'backend-engineer': '实现服务端的接口、数据和业务逻辑：直接在工作区写代码，并运行确认可用。',
  'devops-engineer': '让项目能够构建、测试和部署：写好脚本和配置，并运行确认可用。',
  'test-engineer': '检验已经做出的成果：编写并运行测试，找出缺陷，说明怎样重现、怎样修复。',
  architect: '选定技术并说明理由，划分模块，给出目录结构、文件之间的依赖和生成的先后。',
  'code-reviewer':
    '审查团队写出的代码：是否真正实现目标，有没有遗漏的分支、缺失的依赖和安全问题。每个问题写明文件、行号和改法。',
}

const builtIn: readonly TeamRole[] = BUILTIN_TEAM_ROLES.map((profile) => ({
  ...profile,
  systemPrompt: duties[profile.id],
}))

/**
 * Returns the roles with the requested ids, without duplicates. Unknown ids are ignored, and a custom role can't
 * replace a built-in one with the same id.
 */
export function resolveTeamRoles(
  roleIds: readonly string[],
  customRoles: readonly TeamRole[] = [],
): TeamRole[] {
  const known = [...builtIn, ...customRoles]
  return [...new Set(roleIds)].flatMap((id) => known.find((role) => role.id === id) ?? [])
}
