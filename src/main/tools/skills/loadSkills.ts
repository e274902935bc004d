import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ignoreMissing, isMissing } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { bundledSkills, skillLibrary } from '../../base/program/appFolders'
import type { SkillSource } from '../../../shared/hostApi/skills'
import { textOf } from '../../workspace/files/textFormat'
import { parseSkillMd, type SkillText } from './parseSkillMd'
import { projectSkillsFolder } from './projectSkillsFolder'
import { isSkillEnabled, isSkillAllowed } from './skillState'

export interface SkillMeta extends SkillText {
  /** The skill's folder. */
  dir: string
  source: SkillSource
}

/**
 * Returns the skills of the project, of the user's library and of the program. If several have the same slug, the first
 * one is used.
 */
export async function loadAllSkills(project: string): Promise<SkillMeta[]> {
  return withoutDuplicates(await loadAll(project))
}

/**
 * Returns the enabled skills that the agent may use. Those that need the user's consent (`isSkillAllowed`) come last and
 * don't replace others with the same slug.
 */
export async function loadUsableSkills(project: string): Promise<SkillMeta[]> {
  const skills = await loadAll(project)
  const usable = skills.filter((skill) => isSkillEnabled(skill.slug) && isSkillAllowed(skill) !== false)
  return withoutDuplicates([
    ...usable.filter(isSkillAllowed),
    ...usable.filter((skill) => !isSkillAllowed(skill)),
  ])
}

/** Finds a skill by its slug, or by its name, because some models use that. */
export function findSkillByName(said: unknown, skills: SkillMeta[]): SkillMeta | undefined {
  const wanted = typeof said === 'string' ? said.trim() : undefined
  return skills.find(({ slug }) => slug === wanted) ?? skills.find(({ name }) => name === wanted)
}

async function loadAll(project: string): Promise<SkillMeta[]> {
  const own = projectSkillsFolder(project)
  const skills = await Promise.all([
    own ? loadSkillsFromDir(own, 'project') : [],
    loadSkillsFromDir(skillLibrary(), 'global'),
    loadSkillsFromDir(bundledSkills(), 'program'),
  ])
  return skills.flat()
}

/** Keeps only the first skill with each slug. */
function withoutDuplicates(skills: SkillMeta[]): SkillMeta[] {
  const bySlug = new Map(skills.toReversed().map((skill) => [skill.slug, skill]))
  return skills.filter((skill) => bySlug.get(skill.slug) === skill)
}

/** Loads all skills in a folder. Links are skipped, because they could lead anywhere. */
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
