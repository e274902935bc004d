import { join } from 'node:path'
import type { TaskRequestContext } from '../../../shared/agent/taskRequest'
import { loadUsableSkills, type SkillMeta } from '../../tools/skills/loadSkills'
import { getSkillState, isSkillAllowed } from '../../tools/skills/skillState'

const maxSkills = 40
const maxDescriptionLength = 120

/**
 * Lists the available skills for the model, without those that the user has attached to a message: their text and path
 * are in the conversation already. Skills that belong to the project are listed by name only until the user
 * agrees, because their descriptions could already influence the model.
 */
export async function listSkills(
  workspacePath: string,
  { conversationContext = '', earlierMessages = [] }: TaskRequestContext = {},
): Promise<string> {
  const usable = getSkillState().autoUse ? await loadUsableSkills(workspacePath) : []
  const sent = earlierMessages.filter(({ role }) => role === 'user').map(({ content }) => content)
  const attached = [...sent, conversationContext].join('\n')
  const skills = usable.filter(({ dir }) => !attached.includes(`=== ${join(dir, 'SKILL.md')} ===`))
  if (skills.length === 0) return ''
  return [
    '## 可用的技能（有适合这次任务的，先用 skill-read 读取）',
    ...skills.slice(0, maxSkills).map(describeSkill),
    ...(skills.length > maxSkills ? ['- 其余的用 skill-read 列出'] : []),
  ].join('\n')
}

function describeSkill(skill: SkillMeta): string {
  const { slug, name, description } = skill
  if (!isSkillAllowed(skill)) return `- ${slug}（项目自带，读取时会先问用户）`
  const about = [name !== slug && name, description].filter(Boolean).join('：')
  const shown = about.length > maxDescriptionLength ? `${about.slice(0, maxDescriptionLength - 3)}...` : about
  return `- ${slug}${shown && `：${shown}`}`
}
