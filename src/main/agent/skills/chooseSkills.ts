import { dirname } from 'node:path'
import { workspaceOf } from '../../workspace/folders/pathRules'
import { loadUsableSkills, type SkillMeta } from '../../tools/skills/loadSkills'
import { getSkillState, mayBeUsed, setAllowed } from '../../tools/skills/skillState'
import { skillGuide, skillList } from '../prompts/skillPrompts'
import type { TaskRun } from '../task/TaskRun'
import type { Task } from '../task/Task'
import { selectSkillsViaLLM } from './selectSkillsViaLLM'

type Goal = Pick<TaskRun, 'task' | 'goal' | 'options' | 'llmProvider'>

/**
 * Returns what a task is told of the skills. Those that it may use are listed, and it reads what fits. Only where a
 * project brings some along is the model asked which ones fit, since the user must agree before they are used. Never fails.
 */
export async function chooseSkills({ task, goal, options, llmProvider }: Goal): Promise<string> {
  const { stream, signal } = task
  try {
    if (!getSkillState().autoUse) return ''
    const usable = await loadUsableSkills(workspaceOf(options))
    if (usable.length === 0) return ''
    if (usable.every(mayBeUsed)) return skillList(usable)
    const { emitRetryWait: onRetryWait } = stream
    const fitting = await selectSkillsViaLLM(usable, goal, llmProvider, { signal, onRetryWait })
    if (fitting.tokenUsage) stream.accumulateTokenUsage(fitting.tokenUsage)
    const skills = await withoutRefused(fitting.skills, task)
    const shown = skills.map(({ slug, name }) => ({ slug, name }))
    if (skills.length > 0)
      stream.emitOperation(`📘 已自动加载技能：${shown.map(({ name }) => name).join('、')}`, {
        skills: shown,
      })
    return skillGuide(skills)
  } catch (error) {
    if (!signal.aborted) console.warn('[SkillRegistry] GLM 工具选择失败，退回到通用模式:', error)
    return ''
  }
}

/**
 * A project that came from elsewhere may bring skills along, and what they say steers an agent that runs commands.
 * So the user is asked before the first of them is used, once for each project.
 */
async function withoutRefused(skills: SkillMeta[], { decisionMgr }: Task): Promise<SkillMeta[]> {
  const unknown = skills.filter((skill) => mayBeUsed(skill) === undefined)
  const [first] = unknown
  if (!first) return skills
  const { choiceIndex } = await decisionMgr.requestDecision({
    type: 'project_skills',
    question: [
      `📘 这个项目自带的技能「${unknown.map(({ name }) => name).join('」「')}」适合这个任务。`,
      '技能会告诉智能体怎样做事，包括运行哪些命令。只有信任项目的来源时才允许。以后可以在技能页更改。',
    ].join('\n'),
    options: ['允许使用这个项目的技能', '不使用'],
    timeout: { ms: 180_000, notice: '这次不使用项目自带的技能' },
  })
  if (choiceIndex >= 0) await setAllowed(dirname(first.dir), choiceIndex === 0)
  return choiceIndex === 0 ? skills : skills.filter((skill) => !unknown.includes(skill))
}
