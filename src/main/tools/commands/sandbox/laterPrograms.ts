import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, readlinkSync } from 'node:fs'
import { chmod, mkdir, rm, symlink, writeFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { entriesIn, ignoreMissing } from '../../../base/files/fileEntry'
import { inOpenedFolder } from '../../../base/files/openChecked'
import { entryPathOf, realPathOf } from '../../../base/files/paths'
import { runGit } from '../../../workspace/runGit'
import { startsProgram } from '../../../workspace/trust/settingsWithoutPrograms'
import { readTextOf } from '../projectFiles'
import { laterStart } from './wishes'

/*
 * Git and editors start programs that some files of a project name. A script in the sandbox could write such a file, and
 * the user's next `git status` would start its program outside. So after a command, these files are put back, unless the
 * command line names them, the project installs hooks with a known tool, or the user agrees.
 */

interface Kept {
  /** The content in Latin-1, which keeps all bytes, or the target of a link. */
  text: string
  /** Undefined for a link. */
  mode?: number
}

type Files = ReadonlyMap<string, Kept>

interface Watched {
  projects: readonly string[]
  /** Git's folders of repositories that contain a project. */
  repositories: readonly string[]
  command: string
  /** The files that the command line changes itself. The user has agreed to that. */
  named: readonly string[]
}

/**
 * Remembers the files that start programs later. Returns a function for the time after the command, which puts back those that
 * the command has changed unless `mayKeep` agrees.
 */
export function watchLaterPrograms({ projects, repositories, command, named }: Watched) {
  const roots = projects.map(realPathOf)
  const folders = [...roots.flatMap((root) => [join(root, '.git'), join(root, '.vscode')]), ...repositories]
  const before = filesIn(folders)
  // The user was asked about a task only if the command contains its text.
  const own = named
    .map(entryPathOf)
    .filter((path) => !path.endsWith('.json') || command.includes('folderOpen'))
  const installsHooks = [command, ...roots.flatMap(hookSettingsOf)].some((text) => hookTools.test(text))

  return async (mayKeep: (wish: string) => Promise<boolean>): Promise<void> => {
    const changed = [...filesIn(folders)].filter(
      ([path, { text, mode }]) =>
        !own.includes(path) && (before.get(path)?.text !== text || before.get(path)?.mode !== mode),
    )
    const starts = await Promise.all(
      changed.map(([path, file]) => startsOf(path, file, before.get(path), installsHooks)),
    )
    const planted = changed.filter((_, at) => starts[at]!.length > 0)
    if (planted.length === 0) return
    // They are put back first, because the user may not answer soon.
    for (const [path] of planted) await put(path, before.get(path))
    const who = planted.every(([path]) => path.includes('.vscode')) ? '编辑器' : ' Git '
    if (!(await mayKeep(`${laterStart}${who}以后自动运行 ${starts.flat().join('、')}`))) return
    for (const [path, file] of planted) await put(path, file)
  }
}

/** Tools that install a project's hooks, usually while its packages are installed. */
const hookTools =
  /\b(?:husky|lefthook|simple-git-hooks|yorkie|pre-commit|overcommit|captainhook|grumphp|lfs|core\.hooksPath)\b/i

const hookSettingsOf = (project: string): string[] => [
  ...['package.json', 'composer.json', '.gitattributes'].map((name) => readTextOf(join(project, name))),
  entriesIn(project)
    .map(({ name }) => name)
    .join(' '),
]

function filesIn(folders: readonly string[]): Files {
  const found = new Map<string, Kept>()
  const add = (path: string) => {
    const file = read(path)
    if (file) found.set(path, file)
    return file
  }
  for (const folder of folders) {
    if (add(folder)) continue // it is a link, or a worktree's reference to its repository
    for (const name of ['config', 'config.worktree', 'tasks.json']) add(join(folder, name))
    const hooks = join(folder, 'hooks')
    if (add(hooks)) continue
    for (const { name } of entriesIn(hooks)) if (!name.endsWith('.sample')) add(join(hooks, name))
  }
  return found
}

/** Returns a file or link, or undefined for anything else, such as a pipe that would never end. */
function read(path: string): Kept | undefined {
  let file: number | undefined
  try {
    if (lstatSync(path).isSymbolicLink()) return { text: readlinkSync(path) }
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
    const entry = fstatSync(file)
    return entry.isFile() ? { text: readFileSync(file, 'latin1'), mode: entry.mode } : undefined
  } catch {
    return undefined
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** Returns descriptions of the programs that start because of a changed file. */
async function startsOf(
  path: string,
  { text, mode }: Kept,
  before: Kept | undefined,
  installsHooks: boolean,
): Promise<string[]> {
  const name = basename(path)
  const shown = name.startsWith('.') ? name : relative(dirname(dirname(path)), path)
  const isHook = basename(dirname(path)) === 'hooks'
  if (isHook && installsHooks) return []
  if (mode === undefined || name === '.git') return [`${shown}（${short(text.trim())}）`]
  if (name === 'tasks.json') return /folderOpen|\\u/.test(text) ? [shown] : []
  if (isHook) {
    if (!(mode & 0o111)) return []
    const lines = Buffer.from(text, 'latin1').toString().trim().split('\n')
    return [`${shown}（${short(lines.at(-1)!)}）`]
  }
  const old = new Set(await settingsIn(before?.text ?? ''))
  return (await settingsIn(text)).flatMap((setting) => {
    const [key = '', value = ''] = setting.split(/\n([^]*)/)
    const isKnown = installsHooks && /^(?:core\.hookspath|filter\.lfs\..+)$/.test(key)
    return !old.has(setting) && startsProgram(key, value) && !isKnown ? [`${short(value)}（${key}）`] : []
  })
}

const short = (text: string): string => (text.length > 80 ? `${text.slice(0, 80)}…` : text)

/** Returns the settings in the text of a git configuration, each as its name, a line break and its value. */
async function settingsIn(text: string): Promise<string[]> {
  const input = Buffer.from(text, 'latin1').toString()
  const args = ['config', '--file', '-', '--no-includes', '--list', '-z']
  const listed = await runGit(args, { input }).catch(() => '')
  return listed.split('\0').filter(Boolean)
}

async function put(path: string, file: Kept | undefined): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await inOpenedFolder(path, async (folder) => {
    const place = join(folder, basename(path))
    await rm(place).catch(ignoreMissing)
    if (!file) return
    if (file.mode === undefined) return symlink(file.text, place)
    await writeFile(place, file.text, { encoding: 'latin1', flag: 'wx' })
    await chmod(place, file.mode)
  })
}
