import { join } from 'node:path'
import type { SkillMeta } from '../../tools/skills/loadSkills'

export const skillSelectionPrompt = (
  skills: SkillMeta[],
): string => `选出对用户的任务有帮助的技能，最多 5 个；没有合适的就一个都不选。

${skills.map(({ name, slug, description }) => `- ${slug}（${name}）：${shortened(description || name)}`).join('\n')}

只输出 JSON：{"selected": ["slug"]}`

const shortened = (text: string) => (text.length > 120 ? `${text.slice(0, 117)}...` : text)

const mostListed = 40

/** The skills that a task may read. */
export function skillList(skills: SkillMeta[]): string {
  const listed = skills.slice(0, mostListed).map(({ slug, name, description }) => {
    const about = shortened([name !== slug && name, description].filter(Boolean).join('：'))
    return `- ${slug}${about && `：${about}`}`
  })
  return [
    '## 可用的技能（有适合这次任务的，先用 skill-read 读取）',
    ...listed,
    ...(skills.length > mostListed ? ['- 其余的用 skill-read 列出'] : []),
  ].join('\n')
}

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

/** A longer guide is cut to its beginning. */
const longestWhole = 4000
const beginning = 500

function summarizeSkill(instructions: string): string {
  if (instructions.length <= longestWhole) return instructions
  const begin = instructions.slice(0, beginning)
  const paragraphs = begin.lastIndexOf('\n\n')
  const summary = paragraphs > beginning / 2 ? begin.slice(0, paragraphs) : begin
  return `${summary}\n\n（摘要已截断：完整指南请用 skill-read 工具读取该技能，或直接读取上方 SKILL.md 路径）`
}
