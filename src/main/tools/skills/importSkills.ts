import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { isFile } from '../../base/files/fileEntry'
import { isNamedInside } from '../../base/files/paths'
import { toFileName } from '../../../shared/text/fileName'
import { cloneRepository, type Repository } from './cloneRepository'
import { parseSkillMd } from './parseSkillMd'
import { skillLibrary } from '../../base/program/appFolders'
import { addSkill, addToProject, projectSkills } from './projectSkills'

const MOST = 30
const DEEPEST = 4

/**
 * Puts into the project what the user has pasted: the address of a repository or of a folder in one, or a whole SKILL.md.
 * Answers the names of the skills; those that the project has already stay as they are.
 */
export async function importSkills(
  source: string,
  /** Without one, the user's library gets them: every project sees them there. */
  project: string | undefined,
  clone: (repository: Repository, folder: string) => Promise<void> = cloneRepository,
): Promise<string[]> {
  const text = source.trim()
  const folder = await mkdtemp(join(tmpdir(), 'skill-import-'))
  try {
    const found = /^\S+$/.test(text) ? await download(text, folder, clone) : [await writeSkill(text, folder)]
    const own = project ? projectSkills(project) : skillLibrary()
    const names = new Map(found.map((skill) => [basename(skill), skill])) // some repositories hold copies
    const fresh = [...names].filter(([name]) => !own || !existsSync(join(own, name)))
    if (fresh.length === 0) throw new Error(`已有同名的技能：${[...names.keys()].join('、')}`)
    for (const [, skill] of fresh)
      await (project ? addToProject(project, skill) : addSkill(skillLibrary(), skill))
    return fresh.map(([name]) => name)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The text as it was copied: white space at its beginning would hide what stands above the guide. */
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
  // A repository that is a skill itself bears its name.
  const root = join(folder, name)
  await clone(repository, root)
  const place = join(root, path)
  const skills = isNamedInside(root, place) ? await findSkills(isFile(place) ? dirname(place) : place) : []
  if (skills.length === 0) throw new Error('这个地址里没有找到 SKILL.md')
  if (skills.length > MOST) throw new Error(`仓库里有 ${skills.length} 个技能，请粘贴其中一个文件夹的地址`)
  return skills
}

/** Reads the address of a repository, or of a folder or file as its page shows it. */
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
  if (depth === DEEPEST) return []
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const folders = entries.filter((entry) => entry.isDirectory() && entry.name !== '.git')
  return (await Promise.all(folders.map(({ name }) => findSkills(join(folder, name), depth + 1)))).flat()
}
