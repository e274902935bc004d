import { join } from 'node:path'
import type { SkillMeta } from '../../tools/skills/loadSkills'

export const skillSelectionPrompt = (
  skills: SkillMeta[],
): string => `选出对用户的任务有帮助的技能，最多 5 个；没有合适的就一个都不选。

${skills.map(({ name, slug, description }) => `- ${slug}（${name}）：${shortened(description || name)}`).join('\n')}

只输出 JSON：{"selected": ["slug"]}`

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
