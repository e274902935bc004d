import { dirname, join } from 'node:path'
import { workspaceOf } from '../../workspace/folders/pathRules'
import { nextOffset } from '../files/nextOffset'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import { SKILL_TOOL } from '../registry/toolNames'
import type { ConsentRequest, JsonSchema, ToolArgs, ToolContext, ToolDisplay } from '../registry/types'
import { loadUsableSkills, findSkillByName, type SkillMeta } from './loadSkills'
import { isSkillAllowed, setAllowed } from './skillState'

export class SkillReadTool extends BaseTool {
  readonly name = SKILL_TOOL
  readonly description = '读取一个技能的完整指南；不传 slug 时列出可用的技能。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'BookOpen', label: '读取技能' }
  override readonly showsFiles = true
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      slug: { type: 'string' },
    },
  }

  override effects() {
    return NO_EFFECTS
  }

  /**
   * Asks for consent before reading a skill that came with a project, because its instructions would control an agent
   * that runs commands. The question only contains the file's path, so that the content doesn't reach a model if the
   * user refuses.
   */
  override async consentFor({ slug }: ToolArgs, context: ToolContext): Promise<ConsentRequest | undefined> {
    const skill = findSkillByName(slug, await loadUsableSkills(workspaceOf(context)))
    if (!skill || isSkillAllowed(skill)) return undefined
    return {
      reason: `「${skill.name}」是这个项目自带的技能，会告诉智能体怎样做事，包括运行哪些命令。信任项目的来源才允许；以后这个项目的技能都可以使用，可以在技能页更改`,
      subject: join(skill.dir, 'SKILL.md'),
      permits: { reads: [skill.dir] },
      losesNothing: true,
    }
  }

  async execute({ slug = '' }: { slug?: string }, context: ToolContext = {}) {
    const usable = await loadUsableSkills(workspaceOf(context))
    const isPermitted = ({ dir }: SkillMeta) => context.permissions?.reads.includes(dir) ?? false
    const skills = usable.filter((skill) => isSkillAllowed(skill) || isPermitted(skill))
    if (!slug.trim())
      return {
        ok: true,
        count: skills.length,
        skills: skills.map(({ slug, name, description }) => ({ slug, name, description })),
        hint: '请选择需要的技能，再用 skill-read({ slug }) 读取完整指南。',
      }
    const skill = findSkillByName(slug, skills)
    if (!skill) {
      const known = skills.map((each) => each.slug).join(', ') || '（无）'
      return {
        ok: false,
        error: `未找到技能 "${slug}"（可能不存在，或已被用户在技能页禁用）。当前可用技能：${known}`,
      }
    }
    const { raw: content, dir } = skill
    if (!isSkillAllowed(skill)) await setAllowed(dirname(dir), true)
    return {
      ok: true,
      slug: skill.slug,
      path: join(dir, 'SKILL.md'),
      hint: '请按这份完整指南的步骤与约束执行。其中的相对路径从它所在的目录算起，调用工具时请写成完整路径。',
      nextOffset: nextOffset(content, 1, content.split('\n').length),
      content,
    }
  }
}
