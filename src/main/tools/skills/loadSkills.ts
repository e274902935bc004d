import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ignoreAbsent, isAbsent } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { homeFolder } from '../../base/program/appFolders'
import { parseSkillMd, type SkillText } from './parseSkillMd'
import { isSkillEnabled, mayBeUsed } from './skillState'

export interface SkillMeta extends SkillText {
  /** The skill's folder. */
  dir: string
  source: 'project' | 'global'
}

const SKILLS = join('.rezazevar', 'skills')

/** The user's own library. */
export const globalSkills = (): string => join(homeFolder(), SKILLS)

export const projectSkills = (project: string): string => join(project, SKILLS)

/** The project's skills, then those of the user's library that it has not. */
export async function loadAllSkills(project: string): Promise<SkillMeta[]> {
  return merged(await loadBoth(project))
}

/** What the agent may work with, though for some the user must be asked first (`mayBeUsed`). */
export async function loadUsableSkills(project: string): Promise<SkillMeta[]> {
  const skills = await loadBoth(project)
  return merged(skills.filter((skill) => isSkillEnabled(skill.slug) && mayBeUsed(skill) !== false))
}

async function loadBoth(project: string): Promise<SkillMeta[]> {
  const [library, own] = [globalSkills(), projectSkills(project)]
  const isLibrary = realPathOf(own) === realPathOf(library) // someone works in the home folder
  const ofProject = isLibrary ? [] : await loadSkillsFromDir(own, 'project')
  return [...ofProject, ...(await loadSkillsFromDir(library, 'global'))]
}

/** Of several with one slug the first counts. */
const merged = (skills: SkillMeta[]): SkillMeta[] =>
  skills.filter(({ slug }, at) => skills.findIndex((each) => each.slug === slug) === at)

/** Links are left out: they may lead anywhere. */
async function loadSkillsFromDir(root: string, source: SkillMeta['source']): Promise<SkillMeta[]> {
  const entries = (await readdir(root, { withFileTypes: true }).catch(ignoreAbsent)) ?? []
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name))
  return (await Promise.all(folders.map((dir) => loadSkill(dir, source)))).flatMap((skill) => skill ?? [])
}

async function loadSkill(dir: string, source: SkillMeta['source']): Promise<SkillMeta | undefined> {
  const file = join(dir, 'SKILL.md')
  try {
    return { ...parseSkillMd(await readFile(file, 'utf8'), basename(dir)), dir, source }
  } catch (error) {
    if (!isAbsent(error)) console.warn(`[SkillLoader] 无法读取技能: ${file}`, error)
    return undefined
  }
}
