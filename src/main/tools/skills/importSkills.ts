import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { isFile } from '../../base/files/fileEntry'
import { isNamedInside } from '../../base/files/paths'
import { toFileName } from '../../../shared/text/fileName'
import { cloneRepository, type Repository } from './cloneRepository'
import { parseSkillMd } from './parseSkillMd'
import { addSkill, installFolder } from './projectSkillsFolder'

const MAX_SKILLS = 30
const MAX_DEPTH = 4

/**
 * Adds skills to a project. `source` is the URL of a repository or of a folder in it, or the complete text of a
 * SKILL.md. Skills that already exist aren't changed.
 * @returns the names of the new skills
 */
export async function importSkills(
  source: string,
  /**
   * The project's folder. Without it, the skills are added to the user's library, which is available in all projects.
   */
  project: string | undefined,
  clone: (repository: Repository, folder: string) => Promise<void> = cloneRepository,
): Promise<string[]> {
  const text = source.trim()
  const skills = installFolder(project)
  const folder = await mkdtemp(join(tmpdir(), 'skill-import-'))
  try {
    const found = /^\S+$/.test(text) ? await download(text, folder, clone) : [await writeSkill(text, folder)]
    const names = new Map(found.map((skill) => [basename(skill), skill])) // some repositories contain the same skill several times
    const fresh = [...names].filter(([name]) => !existsSync(join(skills, name)))
    if (fresh.length === 0) throw new Error(`已有同名的技能：${[...names.keys()].join('、')}`)
    for (const [, skill] of fresh) await addSkill(skills, skill)
    return fresh.map(([name]) => name)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/**
 * Writes pasted text as a skill. It has to be trimmed, because white space at the beginning would hide the front
 * matter.
 */
async function writeSkill(text: string, folder: string): Promise<string> {
  const { slug, name } = parseSkillMd(`${text}\n`, '')
  const folderName = toFileName(slug || name)
  if (!folderName) throw new Error('这段内容不是完整的 SKILL.md：开头的 --- 之间应有 name')
  const skill = join(folder, folderName)
  await mkdir(skill)
  await writeFile(join(skill, 'SKILL.md'), `${text}\n`)
  return skill
}

async function download(
  address: string,
  folder: string,
  clone: (repository: Repository, folder: string) => Promise<void>,
): Promise<string[]> {
  const { path, name, ...repository } = readAddress(address)
  // The folder has the repository's name, because that is the name of the skill if the whole repository is one.
  const root = join(folder, name)
  await clone(repository, root)
  const place = join(root, path)
  const skills = isNamedInside(root, place) ? await findSkills(isFile(place) ? dirname(place) : place) : []
  if (skills.length === 0) throw new Error('这个地址里没有找到 SKILL.md')
  if (skills.length > MAX_SKILLS)
    throw new Error(`仓库里有 ${skills.length} 个技能，请粘贴其中一个文件夹的地址`)
  return skills
}

/** Parses the URL of a repository, or of a folder or file on the repository's web page. */
export function readAddress(address: string): Repository & { path: string; name: string } {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (url?.protocol !== 'https:' || url.username)
    throw new Error('请粘贴以 https:// 开头的仓库地址，或 SKILL.md 的全部内容')
  const [, repository = url.pathname, ref, path = ''] =
    /^(.+?)(?:\/-)?\/(?:tree|blob)\/([^/]+)\/?(.*)$/.exec(url.pathname) ?? []
  const name = toFileName(basename(repository, '.git'))
  if (!name) throw new Error('这个地址没有指向仓库')
  return {
    url: url.origin + repository.replace(/\/$/, ''),
    ref: ref && decodeURIComponent(ref),
    path: decodeURIComponent(path),
    name,
  }
}

async function findSkills(folder: string, depth = 0): Promise<string[]> {
  if (isFile(join(folder, 'SKILL.md'))) return [folder]
  if (depth === MAX_DEPTH) return []
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const folders = entries.filter((entry) => entry.isDirectory() && entry.name !== '.git')
  return (await Promise.all(folders.map(({ name }) => findSkills(join(folder, name), depth + 1)))).flat()
}
