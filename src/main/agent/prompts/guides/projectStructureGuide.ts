import { isRecord } from '../../../../shared/record'
import { getPrompt, getPromptSync, PROJECT_STRUCTURE_GUIDES } from '../../../cloud/client/promptStore'
import { type ProjectStructureGuide, projectStructures } from './projectStructures'

const NEW_PROJECT_STRUCTURE_RULE = `
## 新建项目目录结构（必须遵守）
新建项目时，先规划目录树，再写任何文件：用 shell 的 \`mkdir -p\` 一次建好全部目录（file-write 也会自动创建上级目录），然后把每个文件写进它所属的目录。禁止把文件平铺在根目录。`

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

export function buildProjectStructureGuide(goal: string): string {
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
  let list: unknown
  try {
    list = JSON.parse(text)
  } catch {
    return []
  }
  if (!Array.isArray(list)) return []
  return list.slice(0, maxStoredGuides).flatMap((entry: unknown) => {
    if (!isRecord(entry) || !Array.isArray(entry.keywords) || typeof entry.guide !== 'string') return []
    const keywords = entry.keywords.filter((keyword) => typeof keyword === 'string' && keyword !== '')
    const guide = entry.guide.slice(0, maxGuideLength)
    return keywords.length > 0 ? [{ keywords, guide }] : []
  })
}
