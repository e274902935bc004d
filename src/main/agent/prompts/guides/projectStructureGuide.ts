import { isRecord, parseList } from '../../../../shared/record'
import { getPrompt, getPromptSync, PROJECT_STRUCTURE_GUIDES } from '../../../cloud/client/promptStore'
import { isNewProjectGoal } from '../../classify/isNewProjectGoal'
import { type ProjectStructureGuide, projectStructures } from './projectStructures'

const NEW_PROJECT_STRUCTURE_RULE = `## 新建项目目录结构（必须遵守）
- 先定下计划：项目放在哪里、叫什么、用什么脚手架和技术栈、参考哪个项目、分几步。
- 目标通常是工作区或用户点名的目录（如 ~/Desktop）：在那里新建项目目录（目录名取任务语义化名字），直接创建并写入，不要先列出那里的文件，也不要探查其他项目。
- 按框架惯例规划目录树，用 shell 的 \`mkdir -p\` 一次建好全部目录（file-write 也会自动创建上级目录），再把每个文件写进它所属的目录。禁止把文件平铺在根目录。`

const maxMatches = 3
const maxStoredGuides = 100
const maxGuideLength = 2000

/** The store forgets what it fetched after some minutes; the guides hold as long as the program runs. */
let storedGuides: ProjectStructureGuide[] = []

/** Fetches further guides, once, when the program starts. */
export async function initProjectStructureGuides(): Promise<void> {
  await getPrompt(PROJECT_STRUCTURE_GUIDES).catch(() => '') // the built-in ones do without
  readStoredGuides()
}

/** How a new project is laid out; empty for a goal that makes none. */
export function buildProjectStructureGuide(goal: string): string {
  if (!isNewProjectGoal(goal)) return ''
  const guides = matchProjectStructureGuides(goal).map(({ guide }) => guide)
  return [NEW_PROJECT_STRUCTURE_RULE, ...guides].join('\n')
}

/** The guides whose words the goal holds. */
export function matchProjectStructureGuides(goal: string): ProjectStructureGuide[] {
  const text = goal.toLowerCase()
  return allGuides()
    .filter(({ keywords }) => keywords.some((keyword) => text.includes(keyword.toLowerCase())))
    .slice(0, maxMatches)
}

/** A stored guide takes the place of the built-in one with the same first keyword, behind all others. */
function allGuides(): ProjectStructureGuide[] {
  const stored = readStoredGuides()
  const replaced = new Set(stored.map(({ keywords }) => keywords[0]))
  return [...projectStructures.filter(({ keywords }) => !replaced.has(keywords[0])), ...stored]
}

function readStoredGuides(): ProjectStructureGuide[] {
  const fetched = usableGuides(getPromptSync(PROJECT_STRUCTURE_GUIDES) ?? '')
  if (fetched.length > 0) storedGuides = fetched
  return storedGuides
}

/** They come from outside and steer the model: nothing but short texts of the known shape. */
function usableGuides(text: string): ProjectStructureGuide[] {
  return parseList(text)
    .slice(0, maxStoredGuides)
    .flatMap((entry) => {
      if (!isRecord(entry) || !Array.isArray(entry.keywords) || typeof entry.guide !== 'string') return []
      const keywords = entry.keywords.filter((keyword) => typeof keyword === 'string' && keyword !== '')
      const guide = entry.guide.slice(0, maxGuideLength)
      return keywords.length > 0 ? [{ keywords, guide }] : []
    })
}
