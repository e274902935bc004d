import { existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { linkText } from '../../base/files/openChecked'
import { entryPathOf, expandHomePath, isNamedInside, isSubPath, realPathOf } from '../../base/files/paths'
import {
  bundledSkills,
  getAppRoot,
  homeFolder,
  ownOutputFolder,
  skillLibrary,
  userDataFolder,
} from '../../base/program/appFolders'
import { standardOutputPath } from '../../base/program/standardOutputPath'
import { getDefaultWorkspacePath } from './defaultWorkspace'

// Every rule about which paths may be read, written or deleted: first for tasks and their tools, then for the page.

const systemFolders =
  process.platform === 'win32'
    ? [
        process.env.SystemRoot ?? 'C:\\Windows',
        'C:\\Program Files',
        'C:\\Program Files (x86)',
        'C:\\ProgramData',
      ]
    : '/bin /boot /dev /etc /lib /proc /run /sbin /sys /usr /System /Library /private/etc'.split(' ')

export type PathUse = 'read' | 'write' | 'delete'

/** The folders that a task works in. */
export interface WorkPlace {
  workspacePath?: string
  /** The folder that the last `cd` has set. Relative paths start here. */
  currentCwd?: string
  /** Folders outside the workspace that the user has allowed. */
  allowedPaths?: readonly string[]
  /** A folder within the program's own data that file tools may read. */
  recordFolder?: string
}

export function workspaceOf(place: WorkPlace): string {
  return place.workspacePath || getDefaultWorkspacePath()
}

/** Whether the path lies in the workspace (by default the last opened folder) or in an allowed folder. */
export function isPathAllowed(
  path: string,
  workspace: string | undefined,
  allowed: readonly string[] = [],
): boolean {
  const folder = resolve(expandHomePath(workspace || getDefaultWorkspacePath()))
  const target = resolve(folder, expandHomePath(path))
  return (
    [folder, ...allowed.filter(Boolean)].some((inside) => isSubPath(inside, target)) && !isOffLimits(target)
  )
}

/** Private entries of other processes in /proc. A command's own entries are named "self". */
const otherProcess = /^\/proc\/(?!self\/|thread-self\/)[^/]+\/(?:task\/[^/]+\/)?(?:environ|mem|fd)(?:\/|$)/

/**
 * Whether tools and commands may not even read a path. With the program's own data, the file with its address, or
 * another process's memory, the agent could give consent in the user's place. The folder of finished documents lies
 * within the program's data but is open.
 */
export function isOffLimits(path: string): boolean {
  const target = resolve(expandHomePath(path))
  if (target === standardOutputPath() || otherProcess.test(target)) return true
  const [own, output] = [userDataFolder(), ownOutputFolder()].map(realPathOf) as [string, string]
  return [entryPathOf(target), realPathOf(target)].some(
    (path) => isNamedInside(own, path) && !isNamedInside(output, path),
  )
}

/** Paths below the home folder where package managers and similar programs install or cache files. */
const installedAtHome = new RegExp(
  `^(?:\\.(?:${[
    'nvm|fnm|volta|asdf|mise|sdkman|pyenv|rbenv|nodenv|rustup|cargo|bun|deno|yarn|npm|pnpm-store|m2|gradle|ivy2|nuget|dotnet',
    'gem|bundle|julia|cabal|stack|ghcup|opam|conda|virtualenvs|cache|vscode[^/]*|oh-my-zsh',
    'local/(?:bin|lib|pipx|share/(?:pnpm|uv|virtualenv[^/]*|man|fonts|applications|mise|fnm))',
  ].join(
    '|',
  )})|(?:ana|mini)conda\\d?|mini(?:forge|mamba)\\d?|go/(?:pkg|bin)|Library/(?:Caches|Fonts|Android|pnpm)|Applications|AppData/Local/(?:Programs|npm-cache|pnpm|pip))(?:/|$)`,
)
/** Files in these folders that may contain passwords. */
const keepsPassword =
  /(?:credentials(?:\.toml)?|settings(?:-security)?\.xml|gradle\.properties|nuget\.config)$/i

/** Whether a path holds the user's own data: not the system, installed programs, or files that every task may read. */
export function isPersonal(path: string): boolean {
  const target = realPathOf(resolve(expandHomePath(path)))
  const home = realPathOf(homeFolder())
  const isTemporary = [tmpdir(), '/tmp'].some((folder) => realPathOf(folder) === target)
  if (isNamedInside(target, home)) return !isTemporary // a home folder below /tmp, as tests have, is personal
  if (isReadEverywhere(path)) return false
  if (isNamedInside(home, target)) {
    const name = relative(home, target).split(sep).join('/')
    return !installedAtHome.test(name) || keepsPassword.test(name)
  }
  const shared = [
    ...systemFolders,
    ...'/opt /var /lib32 /lib64 /nix /snap /tmp /Applications'.split(' '),
    tmpdir(),
  ]
  return !shared.some((folder) => isNamedInside(folder, target) || isNamedInside(realPathOf(folder), target))
}

/** Whether a path lies in a temporary folder, where tasks may write. */
export function isTemporary(path: string): boolean {
  const isIn = (folder: string, path: string) => path !== folder && isSubPath(folder, path)
  // A home folder below /tmp, as tests and containers have, is personal.
  const personal = [homeFolder(), userDataFolder()].filter((folder) => isSubPath(folder, path))
  return [tmpdir(), '/tmp', '/var/tmp'].some(
    (folder) => isIn(folder, path) && !personal.some((own) => isIn(folder, own)),
  )
}

/** Thrown when a tool is called with a path outside the task's folders. */
export class OutsidePathError extends Error {
  constructor(
    readonly path: string,
    message: string,
  ) {
    super(message)
  }
}

function outsideWorkspaceText(path: string, workspace: string): string {
  return `路径超出工作区范围，已拒绝执行：${path}（当前工作区：${workspace}）`
}

/**
 * Returns the absolute path that a file tool uses for an argument; throws if the path isn't allowed. Code that checks
 * a call before it runs uses this function too, so that both mean the same file.
 */
export function resolveToolPath(path: string, place: WorkPlace, use: PathUse): string {
  const workspace = workspaceOf(place)
  const allowed = place.allowedPaths ?? []
  const target = resolve(folderOfRelativePath(path, place, use), expandHomePath(path))
  // A link may be deleted wherever it points: only the folder that contains the link matters.
  const judged = use === 'delete' ? dirname(target) : target
  if (use === 'read' && isInRecord(target, place)) return target
  if (isOffLimits(target)) throw new Error(`只有用户自己能打开这里，任务不能读取或修改：${path}`)
  if (!isPathAllowed(judged, workspace, allowed) && !isTemporary(target)) {
    if (use === 'read' && isReadEverywhere(target)) return target
    const folders = [workspace, ...allowed].map((folder) => resolve(expandHomePath(folder)))
    if (folders.includes(target)) throw new Error(`file-delete 只删除文件，${path} 是目录`)
    const named = folders.some((folder) => isNamedInside(folder, judged))
    if (named) throw new Error(linkText(path))
    throw new OutsidePathError(target, outsideWorkspaceText(path, workspace))
  }
  if (use !== 'read' && isOwnFile(use === 'delete' ? entryPathOf(target) : realPathOf(target)))
    throw new Error(`禁止修改应用自身目录内的文件：${path}`)
  return target
}

export const isInRecord = (path: string, { recordFolder }: WorkPlace): boolean =>
  recordFolder !== undefined && isSubPath(recordFolder, path)

/** Returns a path that works as an argument of a later call: relative to the current folder if possible. */
export function listedPath(path: string, place: WorkPlace): string {
  const base = currentFolder(place)
  return isNamedInside(base, path) ? relative(base, path).split(sep).join('/') || '.' : path
}

/** Whether every task may read the path: npm's error logs, skills with their files, and finished documents. */
const isReadEverywhere = (path: string): boolean =>
  isNpmErrorLog(realPathOf(path)) ||
  [skillLibrary(), bundledSkills(), ownOutputFolder()].some((folder) => isSubPath(folder, path))

/** Whether the path is npm's error log, or the folder of these logs. */
export function isNpmErrorLog(path: string): boolean {
  const absolute = resolve(path).replaceAll('\\', '/')
  return (
    absolute.endsWith('.npm/_logs') ||
    /(npm-error|-debug-\d+)\.log$|eresolve-report\.txt$/.test(basename(absolute))
  )
}

/**
 * Whether a folder that is named in a goal may become a task's workspace. A pasted error text names folders too, and
 * the user doesn't mean to hand over a system folder or the whole home folder.
 */
export function canBeWorkspace(folder: string): boolean {
  const path = resolve(folder)
  const isSystemFolder = systemFolders.some((system) => isSubPath(system, path))
  const holdsHome = isSubPath(path, homeFolder())
  const own = [getAppRoot(), userDataFolder()].filter((program) => program !== undefined)
  const isOwn = own.some((program) => isSubPath(program, path))
  const isHidden = path.split(sep).some((part) => part.startsWith('.'))
  return path !== parse(path).root && !isSystemFolder && !holdsHome && !isOwn && !isHidden
}

/**
 * Checks and resolves a path from the page. Relative paths are refused: they would depend on the program's start
 * folder.
 */
export function absolutePath(path: string): string {
  const expanded = expandHomePath(path)
  if (!expanded || !isAbsolute(expanded)) throw new Error(`不是完整路径：${path}`)
  return resolve(expanded)
}

/** Returns the path for a new entry that the page creates; throws if the name leads out of the folder. */
export function pathOfNewEntry(folder: string, name: string): string {
  const parent = absolutePath(folder)
  const path = resolve(parent, name)
  if (!name.trim() || path === parent) throw new Error('请输入名称')
  if (!isSubPath(parent, path)) throw new Error(outsideWorkspaceText(name, parent))
  return path
}

/**
 * Whether the page may delete a path: no whole disk, and no folder that contains the home folder or the program's
 * data.
 */
export function mayDelete(path: string): boolean {
  return dirname(path) !== path && ![homeFolder(), userDataFolder()].some((folder) => isSubPath(path, folder))
}

/** The folder that the last `cd` has set; the workspace if there was none. */
export function currentFolder(place: WorkPlace): string {
  return resolve(expandHomePath(place.currentCwd || workspaceOf(place)))
}

/**
 * Returns the folder in which a relative path starts, usually the current one. After `cd web`, many models still
 * write paths such as `web/index.html`, so a path whose first folder exists only in the workspace starts there. A
 * write may also create a new folder, such as `src`; there, the workspace is used only if the first folder contains
 * the current folder or is a package.
 */
export function folderOfRelativePath(path: string, place: WorkPlace, use: PathUse = 'read'): string {
  const current = currentFolder(place)
  const workspace = resolve(expandHomePath(workspaceOf(place)))
  const [first = ''] = path.split(/[\\/]/)
  const named = join(workspace, first)
  if (first === '' || existsSync(join(current, first)) || !isFolder(named)) return current
  const isSure = use === 'read' || isSubPath(named, current) || existsSync(join(named, 'package.json'))
  return isSure ? workspace : current
}

function isOwnFile(path: string): boolean {
  const own = getAppRoot()
  return own !== undefined && isSubPath(own, path)
}
