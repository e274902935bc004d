import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ignoreMissing, isMissing } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { skillLibrary } from '../../base/program/appFolders'
import { textOf } from '../../workspace/files/textFormat'
import { parseSkillMd, type SkillText } from './parseSkillMd'
import { projectSkills } from './projectSkills'
import { isSkillEnabled, mayBeUsed } from './skillState'

export interface SkillMeta extends SkillText {
  /** The skill's folder. */
  dir: string
  source: 'project' | 'global'
}

/** The project's skills, then those of the user's library that it has not. */
export async function loadAllSkills(project: string): Promise<SkillMeta[]> {
  return merged(await loadBoth(project))
}

/**
 * What the agent may work with. Those for which the user must be asked first (`mayBeUsed`) come last, and never take the
 * place of another with the same slug.
 */
export async function loadUsableSkills(project: string): Promise<SkillMeta[]> {
  const skills = await loadBoth(project)
  const usable = skills.filter((skill) => isSkillEnabled(skill.slug) && mayBeUsed(skill) !== false)
  return merged([...usable.filter(mayBeUsed), ...usable.filter((skill) => !mayBeUsed(skill))])
}

/** The skill that a model means: some say its name in place of its slug. */
export function skillCalled(said: unknown, skills: SkillMeta[]): SkillMeta | undefined {
  return skills.find(({ slug }) => slug === said) ?? skills.find(({ name }) => name === said)
}

async function loadBoth(project: string): Promise<SkillMeta[]> {
  const own = projectSkills(project)
  const ofProject = own ? await loadSkillsFromDir(own, 'project') : []
  return [...ofProject, ...(await loadSkillsFromDir(skillLibrary(), 'global'))]
}

/** Of several with one slug the first counts. */
function merged(skills: SkillMeta[]): SkillMeta[] {
  const bySlug = new Map(skills.toReversed().map((skill) => [skill.slug, skill]))
  return skills.filter((skill) => bySlug.get(skill.slug) === skill)
}

/** Links are left out: they may lead anywhere. */
async function loadSkillsFromDir(root: string, source: SkillMeta['source']): Promise<SkillMeta[]> {
  const entries = (await readdir(root, { withFileTypes: true }).catch(ignoreMissing)) ?? []
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name))
  return (await Promise.all(folders.map((dir) => loadSkill(dir, source)))).flatMap((skill) => skill ?? [])
}

async function loadSkill(dir: string, source: SkillMeta['source']): Promise<SkillMeta | undefined> {
  const file = join(dir, 'SKILL.md')
  if (!isSubPath(dir, file)) return undefined
  try {
    return { ...parseSkillMd(textOf(await readFile(file)), basename(dir)), dir, source }
  } catch (error) {
    if (!isMissing(error)) console.warn(`[SkillLoader] 无法读取技能: ${file}`, error)
    return undefined
  }
}
