import { join } from 'node:path'
import type { SkillMeta } from '../../tools/skills/loadSkills'

export const skillSelectionPrompt = (
  skills: SkillMeta[],
): string => `你是工具选择专家。根据用户的请求，从以下可用工具中选择最相关的工具。

规则：
1. 直接从以下工具清单中选择，只返回 slug
2. 如果用户需要生成文档/表格/PPT，选择对应的文档生成工具
3. 如果用户需要编程/调试，选择对应的开发工具
4. 如果用户需要搜索信息，选择搜索工具
5. 最多选择 5 个最相关的工具
6. 如果没有任何工具相关，返回空数组

可用工具清单：
## 可用工具清单
${skills.map(({ name, slug, description }) => `- **${name}** (slug: \`${slug}\`): ${shortened(description || name)}`).join('\n')}

请以 JSON 格式返回：{"selected": ["slug1", "slug2"]}`

const shortened = (text: string) => (text.length > 120 ? `${text.slice(0, 117)}...` : text)

/** What a task is told of the skills that fit it; the model fetches what more it needs. */
export function skillGuide(skills: SkillMeta[]): string {
  if (skills.length === 0) return ''
  const guides = skills.map(({ name, dir, instructions }) =>
    [`### 📘 ${name}`, `SKILL.md 路径：\`${join(dir, 'SKILL.md')}\``, summarizeSkill(instructions)].join(
      '\n',
    ),
  )
  return ['## 相关专业技能指南', '以下是从技能库加载的专业指导，请在执行任务时参考：\n', ...guides].join('\n')
}

const SUMMARY = 500

function summarizeSkill(instructions: string): string {
  if (instructions.length <= SUMMARY) return instructions
  const begin = instructions.slice(0, SUMMARY)
  const paragraphs = begin.lastIndexOf('\n\n')
  const summary = paragraphs > SUMMARY / 2 ? begin.slice(0, paragraphs) : begin
  return `${summary}\n\n（摘要已截断：完整指南请用 skill-read 工具读取该技能，或直接读取上方 SKILL.md 路径）`
}
