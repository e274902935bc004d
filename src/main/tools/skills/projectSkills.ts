import { randomBytes } from 'node:crypto'
import { cp, lstat, mkdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { skillLibrary } from '../../base/program/appFolders'
import { setAllowed } from './skillState'

/**
 * Where a project keeps skills of its own. Nothing where that leads elsewhere: a project from outside may hold a link,
 * and what lies behind it is not the project's to change. In the home folder it is the user's library.
 */
export function projectSkills(project: string): string | undefined {
  const folder = join(realPathOf(project), '.rezazevar', 'skills')
  return realPathOf(folder) === folder && folder !== realPathOf(skillLibrary()) ? folder : undefined
}

/** Puts a skill's folder into a project, whole or not at all, and never over another one. */
export async function addToProject(project: string, source: string): Promise<void> {
  const skills = projectSkills(project)
  if (!skills) throw new Error('这个项目的技能目录指向别处，不能在这里安装技能')
  await addSkill(skills, source)
}

/** The same in any folder of skills, such as the user's library. */
export async function addSkill(skills: string, source: string): Promise<void> {
  const target = join(skills, basename(source))
  if (await lstat(target).catch(ignoreMissing)) throw new Error(`已有同名的文件夹：${target}`)
  await mkdir(skills, { recursive: true })
  const copy = join(dirname(skills), `.${randomBytes(6).toString('hex')}.tmp`)
  try {
    await cp(source, copy, { recursive: true, filter: isCopied })
    await rename(copy, target)
  } catch (error) {
    await rm(copy, { recursive: true, force: true })
    throw error
  }
  await setAllowed(target, true) // the user has put it there
}

/** Not where a skill came from, nor what leads out of its folder. */
const isCopied = async (path: string): Promise<boolean> =>
  basename(path) !== '.git' && !(await lstat(path)).isSymbolicLink()
