import { statSync, type Stats } from 'node:fs'
import { basename, dirname, isAbsolute, parse, relative, resolve, sep } from 'node:path'
import { getAppRoot, homeFolder } from '../../../system/appFolders'
import { getDefaultWorkspacePath } from '../../../system/defaultWorkspace'
import { expandHomePath, isSubPath } from '../../../system/pathRules'
import { commandLine, foundBy, readCommands, type ShellCommand } from '../reading/readCommands'
import type { ShellWord } from '../reading/shellTokens'
import { discardsWork, gitCall } from './gitDiscards'

export interface DestructiveVerdict {
  /** "confirm" asks the user first, "block" never runs. */
  kind: 'safe' | 'confirm' | 'block'
  /** What the command deletes: absolute paths, or the words as written where they stand for several. */
  targets: string[]
  reason?: string
}

type Finding = { target?: string } & ({ kind: 'safe' } | { kind: 'confirm' | 'block'; reason: string })

/** Folders that a build or an install makes again. */
const BUILD_OUTPUT_DIRS = new Set([
  ...['node_modules', 'dist', 'build', 'out', '.next', '.output', '.nuxt', '.cache', '.turbo'],
  ...['.parcel-cache', '.vite', '.swc', 'coverage', '__pycache__', '.pytest_cache', '.mypy_cache'],
  ...['.ruff_cache', 'target', '.quorvel-output', 'temp', 'tmp', '.DS_Store'],
])
const remadeFile =
  /^(?:package-lock\.json|yarn\.lock|pnpm-lock\.yaml|.*\.(?:log|tmp|temp|pid|swp|tsbuildinfo|pyc)|.*~)$/i
/** A single file that is younger counts as something the agent has just made for itself. */
const ownFileMs = 30 * 60_000

/** Judges what a command deletes, and all else by which it may lose the user's work. */
export function classifyDestructiveCommand(command: string, folder?: string): DestructiveVerdict {
  const base = resolve(expandHomePath(folder || getDefaultWorkspacePath()))
  const verdict: DestructiveVerdict = { kind: 'safe', targets: [] }
  let hasMoved = false
  for (const call of readCommands(command, base)) {
    for (const finding of findingsOf(call, base, hasMoved)) {
      if (finding.target) verdict.targets.push(finding.target)
      if (finding.kind === 'block') return { ...verdict, kind: 'block', reason: finding.reason }
      if (finding.kind === 'safe') continue
      verdict.kind = 'confirm'
      verdict.reason ??= finding.reason
    }
    hasMoved ||= call.name === 'mv' || call.name === 'rename'
  }
  return verdict
}

function findingsOf(call: ShellCommand, base: string, hasMoved: boolean): Finding[] {
  const deletion = deletionOf(call)
  if (!deletion) {
    const reason = otherLossOf(call)
    return reason ? [{ kind: 'confirm', reason }] : []
  }
  // The words that say what goes stand elsewhere.
  if (call.wrappers.includes('xargs') || call.wrappers.includes('alias'))
    return [{ kind: 'confirm', reason: `批量删除（${commandLine(call)}），删除范围不明确` }]
  const { targets, isRecursive } = deletion
  return targets.flatMap((target) => judgeTarget(target, { call, base, isRecursive, hasMoved }))
}

const windowsDeleters = ['del', 'erase', 'rd', 'rmdir', 'remove-item', 'ri']
const deleters = new Set(['rm', 'unlink', 'shred', 'srm', 'rimraf', 'del-cli', ...windowsDeleters])

function deletionOf({
  name,
  args,
}: ShellCommand): { targets: ShellWord[]; isRecursive: boolean } | undefined {
  if (name === 'find')
    return args.some(({ text }) => text === '-delete')
      ? { targets: [foundBy(args)], isRecursive: true }
      : undefined
  const end = args.findIndex(({ text }) => text === '--')
  const option = windowsDeleters.includes(name) ? /^(?:-|\/[a-z]$)/i : /^-/
  const isOption = ({ text }: ShellWord, at: number) => (end < 0 || at <= end) && option.test(text)
  const options = args.filter(isOption).map(({ text }) => text)
  const isRecursive =
    name === 'rimraf' || name === 'del-cli' || options.some((text) => /^-[a-z]*r|^--r|^\/s$/i.test(text))
  // A program named by a variable may be anything; with these options it is most likely one of them.
  const isHidden = name.startsWith('$') && options.some((text) => /^-[dfiv]*r[dfirv]*$/i.test(text))
  if (!deleters.has(name) && !isHidden) return undefined
  return { targets: args.filter((word, at) => !isOption(word, at)), isRecursive }
}

interface Circumstances {
  call: ShellCommand
  base: string
  isRecursive: boolean
  /** Something was moved before: what is missing now may be there then. */
  hasMoved: boolean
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

function judgePath(target: string, { base, isRecursive, hasMoved }: Circumstances): Finding {
  const reason = forbidden(target)
  if (reason) return { kind: 'block', target, reason }
  const found = entryAt(target)
  if (isRemade(target, base) || (!found && !hasMoved)) return { kind: 'safe', target }
  if (!found)
    return { kind: 'confirm', target, reason: `删除目标 ${target} 由同一条命令移动而来，需人工确认` }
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
  const way = relative(base, path)
  const isInside = way !== '' && !isAbsolute(way) && way.split(sep)[0] !== '..'
  if (isInside) return way.split(sep).some((name) => BUILD_OUTPUT_DIRS.has(name))
  // A folder "tmp" right in the home folder or the root belongs to no build.
  const parent = dirname(path)
  return (
    BUILD_OUTPUT_DIRS.has(basename(path)) &&
    !isSubPath(path, base) &&
    parent !== parse(path).root &&
    parent !== homeFolder()
  )
}

function entryAt(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined // where nothing can be read, nothing can be deleted
  }
}

const codeRunner = /^(?:node|deno|bun|python[\d.]*|ruby|perl|php)$/
const codeDeletes = /\b(?:rm|rmdir|unlink|rmtree)(?:Sync|_rf?)?\s*\(|\bos\.remove\s*\(|\bFileUtils\.rm/

/** Ways to lose work that name no targets. */
function otherLossOf(call: ShellCommand): string | undefined {
  const line = commandLine(call)
  if (call.name === 'git') {
    const words = gitCall(call)
    const keepsFiles = /^(?:revert|restore --staged)\b/.test(words)
    return discardsWork(words) && !keepsFiles ? 'git 命令会丢弃尚未提交的修改，需人工确认' : undefined
  }
  if (/^(?:mkfs|dd .*\bof=)/.test(line)) return '命令会覆盖磁盘或文件的全部内容，需人工确认'
  if (/^rsync .*--del/.test(line)) return 'rsync 会删除目标目录中多出的文件，需人工确认'
  return codeRunner.test(call.name) && codeDeletes.test(`${line}\n${call.input ?? ''}`)
    ? '代码会删除文件，需人工确认'
    : undefined
}
