import { existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { entryPathOf, expandHomePath, isNamedInside, isSubPath, realPathOf } from '../../base/files/paths'
import {
  getAppRoot,
  homeFolder,
  ownOutputFolder,
  skillLibrary,
  userDataFolder,
} from '../../base/program/appFolders'
import { outputPlace } from '../../base/program/outputPlace'
import { getDefaultWorkspacePath } from './defaultWorkspace'

// Every rule about where something may be read, written or deleted: for a task and its tools, then for the page.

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

/** Where a task works, as its tools know it. */
export interface WorkPlace {
  workspacePath?: string
  /** The folder that the last `cd` has set: relative paths start here. */
  currentCwd?: string
  /** Folders that the user allowed beside the workspace. */
  allowedPaths?: readonly string[]
}

export function workspaceOf(place: WorkPlace): string {
  return place.workspacePath || getDefaultWorkspacePath()
}

/** Whether the path lies in the workspace (the default one when none is given) or in an allowed folder. */
export function isPathAllowed(
  path: string,
  workspace: string | undefined,
  allowed: readonly string[] = [],
): boolean {
  const folder = resolve(expandHomePath(workspace || getDefaultWorkspacePath()))
  const target = resolve(folder, expandHomePath(path))
  return [folder, ...allowed.filter(Boolean)].some((inside) => isSubPath(inside, target)) && !isClosed(target)
}

/** What another process keeps for itself; the command's own name for itself is "self". */
const otherProcess = /^\/proc\/(?!self\/|thread-self\/)[^/]+\/(?:task\/[^/]+\/)?(?:environ|mem|fd)(?:\/|$)/

/**
 * Whether a place is closed to the agent's tools and commands, to reading too: with the program's own data, the
 * address that it printed or another process's memory they could consent in the user's place. The documents that it
 * made for the user are no such data.
 */
export function isClosed(path: string): boolean {
  const target = resolve(expandHomePath(path))
  if (target === outputPlace() || otherProcess.test(target)) return true
  const [own, output] = [userDataFolder(), ownOutputFolder()].map(realPathOf) as [string, string]
  return [entryPathOf(target), realPathOf(target)].some(
    (path) => isNamedInside(own, path) && !isNamedInside(output, path),
  )
}

/** What package managers and the like have installed below the home folder, or can fetch again. */
const installedAtHome = new RegExp(
  `^(?:\\.(?:${[
    'nvm|fnm|volta|asdf|mise|sdkman|pyenv|rbenv|nodenv|rustup|cargo|bun|deno|yarn|npm|pnpm-store|m2|gradle|ivy2|nuget|dotnet',
    'gem|bundle|julia|cabal|stack|ghcup|opam|conda|virtualenvs|cache|vscode[^/]*|oh-my-zsh',
    'local/(?:bin|lib|pipx|share/(?:pnpm|uv|virtualenv[^/]*|man|fonts|applications|mise|fnm))',
  ].join(
    '|',
  )})|(?:ana|mini)conda\\d?|mini(?:forge|mamba)\\d?|go/(?:pkg|bin)|Library/(?:Caches|Fonts|Android|pnpm)|Applications|AppData/Local/(?:Programs|npm-cache|pnpm|pip))(?:/|$)`,
)
/** Some of them keep passwords there, too. */
const keepsPassword =
  /(?:credentials(?:\.toml)?|settings(?:-security)?\.xml|gradle\.properties|nuget\.config)$/i

/** Whether a place is the user's own: no part of the system, no installed program, and nothing that every task may read. */
export function isPersonal(path: string): boolean {
  const target = realPathOf(resolve(expandHomePath(path)))
  const home = realPathOf(homeFolder())
  const isTemporary = [tmpdir(), '/tmp'].some((folder) => realPathOf(folder) === target)
  if (isNamedInside(target, home)) return !isTemporary // where tests have their home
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

/** A tool was to use a path outside the task's folders. */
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
 * The absolute path that a file tool uses for this argument; throws the refusal. Whoever judges a
 * call before it runs asks here too, so that guard and tool mean the same file.
 */
export function resolveToolPath(path: string, place: WorkPlace, use: PathUse): string {
  const workspace = workspaceOf(place)
  const allowed = place.allowedPaths ?? []
  const target = resolve(startOfPath(path, place, use), expandHomePath(path))
  // A link may be deleted, wherever it points: what counts is the folder that holds it.
  const judged = use === 'delete' ? dirname(target) : target
  if (isClosed(target)) throw new Error(`只有用户自己能打开这里，任务不能读取或修改：${path}`)
  if (!isPathAllowed(judged, workspace, allowed)) {
    if (use === 'read' && isReadEverywhere(target)) return target
    const folders = [workspace, ...allowed].map((folder) => resolve(expandHomePath(folder)))
    if (folders.includes(target)) throw new Error(`file-delete 只删除文件，${path} 是目录`)
    const named = folders.some((folder) => isNamedInside(folder, judged))
    if (named) throw new Error(`链接指向允许的目录之外，已拒绝：${path}`)
    throw new OutsidePathError(target, outsideWorkspaceText(path, workspace))
  }
  if (use !== 'read' && isOwnFile(use === 'delete' ? entryPathOf(target) : realPathOf(target)))
    throw new Error(`禁止修改应用自身目录内的文件：${path}`)
  return target
}

/** A path as it works in a later call: relative to the current folder, else absolute. */
export function listedPath(path: string, place: WorkPlace): string {
  const base = currentFolder(place)
  return isNamedInside(base, path) ? relative(base, path).split(sep).join('/') || '.' : path
}

/** What a task may need wherever it works. A skill's guide names further files beside it. */
const isReadEverywhere = (path: string): boolean =>
  isNpmErrorLog(realPathOf(path)) || isSubPath(skillLibrary(), path) || isSubPath(ownOutputFolder(), path)

/** Whether the path is a log that npm wrote about a failure, or the folder of such logs: tools may read them anywhere. */
export function isNpmErrorLog(path: string): boolean {
  const absolute = resolve(path).replaceAll('\\', '/')
  return (
    absolute.endsWith('.npm/_logs') ||
    /(npm-error|-debug-\d+)\.log$|eresolve-report\.txt$/.test(basename(absolute))
  )
}

/**
 * Whether a task may be given a folder for its work: an error text that was pasted into a goal names
 * folders too, and nobody means to hand over the whole home folder.
 */
export function mayBeWorkedIn(folder: string): boolean {
  const path = resolve(folder)
  const isSystemFolder = systemFolders.some((system) => isSubPath(system, path))
  const holdsHome = isSubPath(path, homeFolder())
  const own = [getAppRoot(), userDataFolder()].filter((program) => program !== undefined)
  const isOwn = own.some((program) => isSubPath(program, path))
  const isHidden = path.split(sep).some((part) => part.startsWith('.'))
  return path !== parse(path).root && !isSystemFolder && !holdsHome && !isOwn && !isHidden
}

/** A path as the page names it; a relative one would mean a place that depends on how the program was started. */
export function absolutePath(path: string): string {
  const expanded = expandHomePath(path)
  if (!expanded || !isAbsolute(expanded)) throw new Error(`不是完整路径：${path}`)
  return resolve(expanded)
}

/** Where the page may put a new entry: below its folder, whatever its name holds. */
export function placeIn(folder: string, name: string): string {
  const parent = absolutePath(folder)
  const path = resolve(parent, name)
  if (!name.trim() || path === parent) throw new Error('请输入名称')
  if (!isSubPath(parent, path)) throw new Error(outsideWorkspaceText(name, parent))
  return path
}

/** What the page may delete: not a whole disk, nor a folder that the user's home or the program's own data lie in. */
export function mayDelete(path: string): boolean {
  return dirname(path) !== path && ![homeFolder(), userDataFolder()].some((folder) => isSubPath(path, folder))
}

/** The folder that the last `cd` has set, at first the workspace. */
export function currentFolder(place: WorkPlace): string {
  return resolve(expandHomePath(place.currentCwd || workspaceOf(place)))
}

/**
 * The folder in which a relative path starts: the current one. Many models go on naming `web/…` from the workspace after
 * a `cd web`, so a path whose first folder is only in the workspace starts there. A write may also be the first one in a
 * new folder, such as `src`: it only starts there for the current folder's own name or that of another package.
 */
export function startOfPath(path: string, place: WorkPlace, use: PathUse = 'read'): string {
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
