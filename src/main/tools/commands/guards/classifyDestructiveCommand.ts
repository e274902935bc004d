import { basename, dirname, isAbsolute, parse, relative, resolve, sep } from 'node:path'
import { getAppRoot, homeFolder } from '../../../base/program/appFolders'
import { entryAt } from '../../../base/files/fileEntry'
import { isNamedInside, isSubPath } from '../../../base/files/paths'
import { outputFolderName } from '../../../workspace/folders/skippedFolders'
import { commandLine, type ShellCommand } from '../reading/ShellCommand'
import type { ShellWord } from '../reading/ShellWord'
import { deletionOf } from './deletionOf'
import { otherLossOf } from './otherLossOf'
import { copyDestination, operands } from './writeTargets'

/** "confirm" asks the user first, "block" never runs. */
type Danger = { kind: 'safe' } | { kind: 'confirm' | 'block'; reason: string }

/** `targets` is what the command deletes: absolute paths, or the words as written where they stand for several. */
export type DestructiveVerdict = Danger & { targets: string[] }

type Finding = Danger & { target?: string }

/** Folders that a build or an install makes again. */
const BUILD_OUTPUT_DIRS = new Set([
  ...['node_modules', 'dist', 'build', 'out', '.next', '.output', '.nuxt', '.cache', '.turbo'],
  ...['.parcel-cache', '.vite', '.swc', 'coverage', '__pycache__', '.pytest_cache', '.mypy_cache'],
  ...['.ruff_cache', 'target', outputFolderName, 'temp', 'tmp', '.DS_Store'],
])
const remadeFile =
  /^(?:package-lock\.json|yarn\.lock|pnpm-lock\.yaml|.*\.(?:log|tmp|temp|pid|swp|tsbuildinfo|pyc)|.*~)$/i
/** A single file that is younger counts as something the agent has just made for itself. */
const ownFileMs = 30 * 60_000

/** Judges what a command deletes, and all else by which it may lose the user's work. */
export function classifyDestructiveCommand(
  commands: readonly ShellCommand[],
  base: string,
): DestructiveVerdict {
  const targets: string[] = []
  const moved: string[] = []
  let doubt: string | undefined
  for (const call of commands) {
    for (const finding of findingsOf(call, base, moved)) {
      if (finding.target) targets.push(finding.target)
      if (finding.kind === 'block') return { kind: 'block', reason: finding.reason, targets }
      if (finding.kind === 'confirm') doubt ??= finding.reason
    }
    if (call.name === 'mv' || call.name === 'rename') moved.push(placeOfMoved(call) ?? parse(base).root)
  }
  return doubt === undefined ? { kind: 'safe', targets } : { kind: 'confirm', reason: doubt, targets }
}

/** Nothing where only the shell can tell. */
function placeOfMoved(call: ShellCommand): string | undefined {
  return operands(call).at(-1)?.isPattern ? undefined : copyDestination(call)
}

function findingsOf(call: ShellCommand, base: string, moved: string[]): Finding[] {
  const deletion = deletionOf(call)
  if (!deletion) {
    const reason = otherLossOf(call)
    return reason ? [{ kind: 'confirm', reason }] : []
  }
  const { targets, isRecursive } = deletion
  const isNamedElsewhere = targets.length === 0 || call.wrappers.some((name) => listReaders.has(name))
  return isNamedElsewhere
    ? [{ kind: 'confirm', reason: `批量删除（${commandLine(call)}），删除范围不明确` }]
    : targets.flatMap((target) => judgeTarget(target, { call, base, isRecursive, moved }))
}

/** What they run gets its last words from a list, or from the command that uses the alias. */
const listReaders = new Set(['xargs', 'parallel', 'alias'])
interface Circumstances {
  call: ShellCommand
  base: string
  isRecursive: boolean
  /** Where something was moved to before: what is missing or worthless now may be neither then. */
  moved: string[]
}

function judgeTarget(word: ShellWord, around: Circumstances): Finding[] {
  const { raw, text, isPattern, isUnknown } = word
  const { folders } = around.call
  if (text === '~') return [{ kind: 'block', target: homeFolder(), reason: '禁止删除用户主目录' }]
  if (isUnknown || (folders.length === 0 && !isAbsolute(text)))
    return [{ kind: 'confirm', target: raw, reason: `删除目标要到运行时才能确定（${raw}），删除范围不明确` }]
  const places = isAbsolute(text) ? [resolve(text)] : folders.map((folder) => resolve(folder, text))
  if (isPattern) {
    if (BUILD_OUTPUT_DIRS.has(basename(text))) return [{ kind: 'safe', target: raw }]
    // All that lies in a folder is as much as the folder.
    const emptied = /^[*.?]+$/.test(basename(text)) ? places.map((path) => dirname(path)) : []
    const reason = emptied.map(forbidden).find(Boolean)
    return reason
      ? [{ kind: 'block', target: raw, reason }]
      : [{ kind: 'confirm', target: raw, reason: `删除目标含通配符（${raw}），删除范围不明确` }]
  }
  return places.map((path) => judgePath(path, around))
}

function judgePath(target: string, { base, isRecursive, moved }: Circumstances): Finding {
  const reason = forbidden(target)
  if (reason) return { kind: 'block', target, reason }
  const found = entryAt(target)
  if (moved.some((place) => isSubPath(target, place) || (!found && isSubPath(place, target))))
    return { kind: 'confirm', target, reason: `删除目标 ${target} 由同一条命令移动而来，需人工确认` }
  if (!found || isRemade(target, base)) return { kind: 'safe', target }
  if (found.isDirectory())
    return isRecursive
      ? {
          kind: 'confirm',
          target,
          reason: `递归删除目录 ${target}（非构建产物/缓存目录），删除范围大，需人工确认`,
        }
      : { kind: 'safe', target } // refused by the command itself unless it is empty
  return isRecursive || Date.now() - found.birthtimeMs > ownFileMs
    ? { kind: 'confirm', target, reason: `删除已有文件 ${target}，需人工确认` }
    : { kind: 'safe', target }
}

/** Why nobody may delete this; nothing for the rest. */
function forbidden(path: string): string | undefined {
  if (path === parse(path).root) return `禁止删除文件系统根目录 ${path}`
  if (isSubPath(path, homeFolder())) return '禁止删除用户主目录'
  const appRoot = getAppRoot()
  return appRoot && (isSubPath(appRoot, path) || isSubPath(path, appRoot))
    ? '禁止删除应用自身目录'
    : undefined
}

function isRemade(path: string, base: string): boolean {
  if (remadeFile.test(basename(path))) return true
  if (path !== base && isNamedInside(base, path))
    return relative(base, path)
      .split(sep)
      .some((name) => BUILD_OUTPUT_DIRS.has(name))
  // A folder "tmp" right in the home folder or the root belongs to no build.
  const parent = dirname(path)
  return (
    BUILD_OUTPUT_DIRS.has(basename(path)) &&
    !isSubPath(path, base) &&
    parent !== parse(path).root &&
    parent !== homeFolder()
  )
}
