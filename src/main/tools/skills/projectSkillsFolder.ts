import { randomBytes } from 'node:crypto'
import { cp, lstat, mkdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { skillLibrary } from '../../base/program/appFolders'
import { setAllowed } from './skillState'

/**
 * Returns the folder of a project's own skills. Returns undefined if it is a link, because its target doesn't belong
 * to the project, or if it is the user's library, as in the home folder.
 */
export function projectSkillsFolder(project: string): string | undefined {
  const folder = join(realPathOf(project), '.rezazevar', 'skills')
  return realPathOf(folder) === folder && folder !== realPathOf(skillLibrary()) ? folder : undefined
}

/** Returns the folder to install skills in: the project's own one, or without a project the user's library. */
export function installFolder(project: string | undefined): string {
  const folder = project ? projectSkillsFolder(project) : skillLibrary()
  if (!folder) throw new Error('这个项目的技能目录指向别处，不能在这里安装技能')
  return folder
}

/**
 * Copies a skill's folder into a folder of skills. Never overwrites a folder, and leaves no partial copy if it fails.
 */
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
  await setAllowed(target, true) // adding the skill implies consent to use it
}

/** Excludes the Git history and symbolic links. */
const isCopied = async (path: string): Promise<boolean> =>
  basename(path) !== '.git' && !(await lstat(path)).isSymbolicLink()
