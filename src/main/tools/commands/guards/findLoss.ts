import { basename, dirname, join, parse, relative, sep } from 'node:path'
import { getAppRoot, homeFolder } from '../../../base/program/appFolders'
import { entryAt, isFile } from '../../../base/files/fileEntry'
import { globMatcher } from '../../../base/text/glob'
import { isNamedInside, isSubPath, realPathOf, shortPath } from '../../../base/files/paths'
import { isPathAllowed, isTemporary } from '../../../workspace/folders/pathRules'
import { isIgnoredBuild, readIgnoreRules } from '../../../workspace/snapshots/leftOut'
import { usualLimits } from '../../../workspace/snapshots/limits'
import { consentToDelete, nameInFolder } from '../../registry/consentToDelete'
import { createdByTask } from '../../registry/createdByTask'
import type { ConsentRequest, Deletion } from '../../registry/types'
import type { Effect, FileEffect, GitEffect, LastingEffect, LastingKind } from '../effects/Effect'
import { entriesAt, entriesOf } from '../effects/affectedEntries'
import { effectsOf } from '../effects/effectsOf'
import { createsFolder, redirectEffects } from '../effects/fileEffects'
import { isCopying } from '../effects/fileRules'
import { programOf } from '../programs/programs'
import { readCommands } from '../reading/readCommands'
import { commandLine, type ShellCommand } from '../reading/words/ShellCommand'
import { fixedFolder, plainWord, unknownPart } from '../reading/words/ShellWord'
import { runsElsewhere } from '../reading/wrappers'
import type { CommandPlace } from '../types'
import { dropsCommits, filesAffectedByGit, isTracked } from './filesInGit'
import { findMissed } from './findMissed'
import { findForeignProcess } from './findForeignProcess'
import { isGenerated } from './isGenerated'
import { UnkeptFiles } from './UnkeptFiles'

/** "confirm" needs the user's consent, "block" is never allowed. */
type Loss =
  | { kind: 'block'; reason: string }
  | ({ kind: 'confirm' } & Pick<
      ConsentRequest,
      'reason' | 'deletes' | 'permits' | 'isUndoable' | 'losesNothing'
    >)

type Finding =
  | Loss
  | { kind: 'deletion'; deletes: Deletion[] }
  /** Files without a copy are overwritten. `among` is set if it is only known at runtime which ones in this folder. */
  | { kind: 'overwriting'; files: string[]; among?: string }
  /** Something outside of the task's folders is created or changed. The path of a new folder ends with "/". */
  | { kind: 'outside'; path: string }

const reasons: Record<LastingKind, string> = {
  repository: 'git 命令会删除只存在于仓库里的提交、分支或暂存',
  push: 'git 命令会覆盖或删除远端的提交',
  container: '命令会删除容器中保存的数据',
  database: '命令会清空或删除数据库中的数据',
  remote: '命令会改动或删除本机以外的内容',
  disk: '命令会覆盖磁盘的全部内容',
  system: '命令会改动系统本身，或删除已安装的程序',
  unknown: '命令会执行到运行时才能确定的内容',
}

/**
 * Returns what needs the user's consent: all deletions of their files, and the first other effect that can't be
 * undone.
 */
export async function findLoss(
  commands: readonly ShellCommand[],
  place: CommandPlace,
): Promise<Loss | undefined> {
  const judge = new LossJudge(place, commands)
  let doubt: Loss | undefined
  const deletes = new Map<string, Deletion>()
  const outside = new Set<string>()
  const overwritten: Overwriting[] = []
  for (const call of commands) {
    const isElsewhere = runsElsewhere(call)
    for (const effect of effectsOf(call)) {
      const found = isElsewhere ? [judge.judgeRemote(effect, call)] : await judge.judgeLocal(effect, call)
      for (const finding of found) {
        if (finding?.kind === 'block') return finding
        if (finding?.kind === 'deletion') for (const each of finding.deletes) deletes.set(each.name, each)
        else if (finding?.kind === 'outside') outside.add(finding.path)
        else if (finding?.kind === 'overwriting') overwritten.push(finding)
        else doubt ??= finding
      }
    }
  }
  if (overwritten.length > 0) {
    const change = overwritingText(overwritten, place.workspace)
    doubt = confirm(doubt ? `${doubt.reason}；${change}` : change)
  }
  if (outside.size > 0) {
    const names = [...outside].map((path) => shortPath(path).replaceAll(unknownPart, '…'))
    const change = `命令会改动工作区以外的 ${names.join('、')}`
    const losesNothing = !doubt && [...outside].every(isBackedUp)
    doubt = { ...confirm(doubt ? `${doubt.reason}；${change}` : change), losesNothing }
  }
  const gone = [...deletes.values()].filter(({ path, isPart }) => !isPart && judge.isOutside(path))
  const changes = [...outside, ...gone.map(({ path }) => path)].filter((path) => fixedFolder(path) === path)
  const overwrites = overwritten.flatMap(({ files, among }) => among ?? files)
  const permitted = {
    ...(changes.length > 0 && { changes }),
    ...(overwrites.length > 0 && { overwrites }),
  }
  const permits = Object.keys(permitted).length > 0 ? { permits: permitted } : {}
  if (deletes.size === 0) return doubt && { ...doubt, ...permits }
  const deletion = { ...consentToDelete([...deletes.values()]), ...permits }
  if (!doubt) return { kind: 'confirm', ...deletion }
  return { ...deletion, kind: 'confirm', reason: `${doubt.reason}；${deletion.reason}`, isUndoable: false }
}

type Overwriting = Extract<Finding, { kind: 'overwriting' }>

function overwritingText(all: readonly Overwriting[], workspace: string): string {
  const isKnown = all.every(({ among }) => among === undefined)
  const files = [...new Set(all.flatMap((each) => each.files))]
  const [first = ''] = files
  const named = nameInFolder(first, workspace)
  const name = files.every(isFile) ? `${/^[!-~]/.test(named) ? ' ' : ''}${named} ` : '这里的文件'
  const what = files.length > 1 ? `${name}等 ${files.length} 个文件` : name
  return isKnown
    ? `命令会改写${what.trimEnd()}，没有备份，不能撤销`
    : `命令会改写哪些文件，要到运行时才能确定，而${what}没有备份；允许之后，这个对话里不再询问`
}

/** Whether a path outside of the task's folders is backed up before a command changes it. Folders aren't. */
function isBackedUp(path: string): boolean {
  const found = entryAt(path)
  return fixedFolder(path) === path && (!found || (found.isFile() && found.size <= usualLimits.fileBytes))
}

class LossJudge {
  /** The links that the command line creates, with their targets. */
  private readonly links = new Map<string, string>()
  /** The files that the command line has moved so far. */
  private readonly moved: { from: string; to: string }[] = []
  /**
   * Whether the command line has changed which files git tracks. Then git can't yet determine the effects of later
   * calls.
   */
  private isTrackingChanged = false
  /** The current branch at this point of the command line. */
  private branch = 'HEAD'
  private readonly unkept: UnkeptFiles
  private readonly isMadeByTask: ReturnType<typeof createdByTask>

  constructor(
    private readonly place: CommandPlace,
    private readonly commands: readonly ShellCommand[],
  ) {
    this.isMadeByTask = createdByTask(place)
    this.unkept = new UnkeptFiles(place, () => this.namedEntries())
  }

  /**
   * Judges an effect on another machine or in a container. Files in a container don't count, because they are created
   * again with it.
   */
  judgeRemote(effect: Effect, call: ShellCommand): Loss | undefined {
    if (call.wrappers.includes('ssh')) return confirm(reasons.remote)
    return isLasting(effect) && !this.hasCreated(effect, call) ? confirm(reasons[effect.kind]) : undefined
  }

  async judgeLocal(effect: Effect, call: ShellCommand): Promise<(Finding | undefined)[]> {
    if (isLasting(effect)) return this.hasCreated(effect, call) ? [] : [confirm(reasons[effect.kind])]
    if (effect.kind === 'process') {
      const found = await findForeignProcess(effect)
      return found === undefined ? [] : [confirm(`命令会结束不是由任务启动的进程（${found}）`)]
    }
    if (isGitEffect(effect)) {
      const found = effect.folders.map((folder) => this.judgeGit(effect, folder, call))
      return (await Promise.all(found)).flat()
    }
    return this.judgeFiles(effect, call)
  }

  /** Whether the task itself has created the database or container that a call deletes. */
  private hasCreated({ kind }: LastingEffect, { name, args }: ShellCommand): boolean {
    if (kind !== 'database' && kind !== 'container') return false
    const words = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
    const names = words.slice(words.findLastIndex((word) => /drop|reset|^(?:rm|remove)$/.test(word)) + 1)
    const { earlierCalls = [], folder } = this.place
    return earlierCalls.some(({ args: given, result = '', success }) => {
      if (!success || typeof given?.command !== 'string' || /exist/i.test(result)) return false
      const creation = readCommands(given.command, folder).find(
        (call) =>
          [call.name, ...call.args.map(({ text }) => text)].some((word) => creates.test(word)) &&
          (names.length > 0 || call.name === name),
      )
      return (
        creation &&
        names.every((each) => creation.args.some(({ text }) => text === each) || result.includes(each))
      )
    })
  }

  private async judgeGit(
    effect: GitEffect,
    folder: string,
    call: ShellCommand,
  ): Promise<(Finding | undefined)[]> {
    switch (effect.kind) {
      case 'track':
        this.isTrackingChanged = true
        return []
      case 'switch':
        this.branch = effect.branch
        return []
      case 'commits': {
        const branch = effect.branch === 'HEAD' ? this.branch : effect.branch
        return (await dropsCommits({ ...effect, branch }, folder)) ? [confirm(reasons.repository)] : []
      }
    }
    const { deleted, changed } = await filesAffectedByGit(effect, folder, this.isTrackingChanged)
    const change = (kind: 'delete' | 'change', paths: string[]) => {
      const target = plainWord(commandLine(call))
      return paths.length > 0 ? this.judgeFiles({ kind, target, places: paths, isRecursive: true }, call) : []
    }
    const isLost =
      changed.length > 0 && !changed.every(await this.unkept.keptTest([this.place.workspace, ...changed]))
    const deletions = await change('delete', deleted)
    return [
      ...(isLost ? [confirm('git 命令会丢弃尚未提交的修改')] : []),
      ...(await change('change', changed)),
      // Restoring files is meant to discard changes, so consent is only needed for files without a backup.
      ...(effect.kind === 'clean' ? deletions : deletions.filter(isPermanentLoss)),
    ]
  }

  private async judgeFiles(effect: FileEffect, call: ShellCommand): Promise<(Finding | undefined)[]> {
    const { kind, target, places } = effect
    const isAnywhere =
      places.length === 0 ||
      places.some((path) => fixedFolder(path) === parse(path).root && path.includes(unknownPart))
    if (isAnywhere) {
      if (kind !== 'delete' || call.isInScript) return []
      return [confirm(`删除目标要到运行时才能确定（${target.raw || commandLine(call)}），删除范围不明确`)]
    }
    const found: (Finding | undefined)[] = []
    // With a slash at its end, a link stands for its target folder.
    const isFollowed = kind === 'write' || target.text.endsWith('/')
    for (const place of places.map((path) => this.throughLinks(path, isFollowed))) {
      const path = isFollowed && kind === 'delete' ? realPathOf(place) : place
      found.push(await this.judgePath(path, effect, call))
    }
    if (effect.leadsTo) for (const path of places) this.links.set(path, effect.leadsTo[0]!)
    for (const from of effect.movedFrom ?? [])
      for (const to of places) this.moved.push({ from, to }, { from, to: join(to, basename(from)) })
    return found
  }

  private async judgePath(
    path: string,
    effect: FileEffect,
    call: ShellCommand,
  ): Promise<Finding | undefined> {
    const { kind, isRecursive = false } = effect
    const folder = fixedFolder(path)!
    // Deleting everything in a folder counts as deleting the folder.
    const isWhole = folder === path || /^[*.?]+$/.test(basename(path))
    const isTaken = kind === 'delete' || (kind === 'change' && isRecursive)
    const reason = isWhole && isTaken ? forbiddenReason(folder) : undefined
    if (reason) return { kind: 'block', reason }
    if (harmlessDevice.test(path)) return undefined
    if (path.startsWith('/dev/')) return confirm(reasons.disk)
    const root = kind === 'delete' ? this.rootOfEntry(path) : this.rootOf(folder)
    // Writing to a folder creates a file in it.
    if (root === undefined && isTemporary(kind === 'write' ? join(path, 'file') : path)) return undefined
    if (kind === 'delete') {
      const places = [path, ...this.sourcesOf(path, isRecursive)]
      const found = await Promise.all(places.map((path) => this.deletionsAt(path, isRecursive, call)))
      const deletes = found.flat()
      // Files that the project's own build scripts delete were created by a build, unless git tracks them.
      const isBuilt = call.isOwnScript && !deletes.some(({ isLost }) => isLost) && !(await isTracked(path))
      return deletes.length === 0 || isBuilt ? undefined : { kind: 'deletion', deletes }
    }
    if (root !== undefined) return kind === 'write' ? this.overwriting(path, effect, call) : undefined
    if (this.place.permissions?.changes.includes(path)) return undefined // the user has allowed it before
    const isFolder = createsFolder(call) && !path.endsWith('/')
    return { kind: 'outside', path: isFolder ? `${path}/` : path }
  }

  private async deletionsAt(path: string, isRecursive: boolean, call: ShellCommand): Promise<Deletion[]> {
    const root = this.rootOfEntry(path)
    const found = entryAt(path)
    if (found?.isDirectory() && !isRecursive) return [] // the command fails unless the folder is empty
    // In a very large folder, only the files that a command names itself can be restored.
    const entries = programOf(call.name)?.changes?.effects ? [this.place.workspace, path] : entriesAt(path)
    const isKept = root === undefined ? () => false : await this.unkept.keptTest(entries)
    let isSeen = false
    const missed = await findMissed({
      path,
      isRecursive,
      canBeRecreated: (path) => root !== undefined && isGenerated(path, root),
      worthOf: (path, stats) => {
        isSeen = true
        if (this.isMadeByTask(path, stats)) return 'none'
        if (root === undefined || isExcludedFromBackups(path, root)) return 'lost'
        if (stats.isDirectory()) return 'none'
        return isKept(path) ? 'kept' : 'lost'
      },
    })
    // A path outside that isn't found could still exist, because it isn't readable or is created later.
    if (missed.length === 0) return root === undefined && !isSeen ? [this.named(path, { isLost: true })] : []
    if (path.includes(unknownPart) || path.includes('**')) {
      return [this.named(path, { isLost: missed.some(({ lost }) => lost !== undefined) })]
    }
    return missed.map(({ path, isFolder, lost }) => {
      const isWhole = lost === undefined || lost === path
      const more = isWhole ? '' : `（其中 ${nameInFolder(lost, path)} 不能撤销）`
      const { name } = this.named(path)
      return { path, name: `${name}${isFolder ? '/' : ''}${more}`, isLost: lost !== undefined }
    })
  }

  /** Describes a deletion. If the files are only known at runtime, the description contains their folder. */
  private named(path: string, more: Pick<Deletion, 'isLost'> = {}): Deletion {
    const { workspace } = this.place
    const folder = fixedFolder(path) ?? '/'
    if (folder === path) return { path, name: nameInFolder(path, workspace), ...more }
    const pattern = basename(path)
    const which = pattern.includes(unknownPart) || /^[*.]+$/.test(pattern) ? '一些文件' : ` ${pattern}`
    const where = relative(workspace, folder) === '' ? '工作区' : `${nameInFolder(folder, workspace)} `
    return { path: folder, name: `${where}里的${which}`, isPart: true, ...more }
  }

  /** Returns a question if files are overwritten that have no copy. */
  private async overwriting(
    path: string,
    effect: FileEffect,
    call: ShellCommand,
  ): Promise<Overwriting | undefined> {
    const { workspace, permissions, findUnkept } = this.place
    const isFixed = fixedFolder(path) === path
    // A name that contains the date, for example, is a new one.
    const isNewName = !isFixed && !path.includes(unknownPart) && !/[*?[]/.test(effect.target.raw)
    if (!findUnkept || isNewName || (!isFixed && !this.isWrittenByAgent(call))) return undefined
    const entries = entriesOf({ ...effect, places: [path] }, call, this.commands)
    const allowed = permissions?.overwrites ?? []
    // A folder stands for files in it that are only known at runtime.
    const mayBeUnknown = !isFixed || (isCopying(call.name) && this.isWrittenByAgent(call))
    const lost = (await this.unkept.at(mayBeUnknown ? entries : entries.filter(isFile))).filter((file) => {
      const found = entryAt(file)
      return (
        found &&
        !allowed.some((place) => isNamedInside(place, file)) &&
        (found.isDirectory() || canMatch(path, file)) &&
        !this.isMadeByTask(file, found) &&
        !isGenerated(file, workspace)
      )
    })
    const isKnown = lost.every(isFile) && !path.includes(unknownPart)
    if (lost.length === 0) return undefined
    return { kind: 'overwriting', files: lost, ...(!isKnown && { among: fixedFolder(path) }) }
  }

  /**
   * Whether the command line or a script that the task has written contains a call, not a script of the project. Only then
   * it isn't known what the call does.
   */
  private isWrittenByAgent(call: ShellCommand): boolean {
    const { scriptFile } = call
    if (call.isOwnScript) return false
    const found = scriptFile === undefined ? undefined : entryAt(scriptFile)
    if (!found) return true
    const { earlierCalls = [] } = this.place
    return (
      this.isMadeByTask(scriptFile!, found) ||
      earlierCalls.some(({ changedFiles }) => changedFiles?.includes(scriptFile!)) ||
      this.commands.some((call) => redirectEffects(call).some(({ places }) => places.includes(scriptFile!)))
    )
  }

  /** Returns the existing files and folders in the task's folders that the command would change, except generated ones. */
  private namedEntries(): string[] {
    const entries = this.commands.flatMap((call) =>
      effectsOf(call).flatMap((effect) => ('places' in effect ? entriesOf(effect, call, this.commands) : [])),
    )
    return entries.filter((path) => {
      const root = this.rootOf(path)
      return root !== undefined && root !== path && entryAt(path) && !isGenerated(path, root)
    })
  }

  isOutside(path: string): boolean {
    return this.rootOf(path) === undefined
  }

  /** Returns the task's folder that contains a path, or undefined if the path is outside. */
  private rootOf(path: string): string | undefined {
    const { workspace, allowedPaths = [], outputDir = workspace } = this.place
    return [workspace, ...allowedPaths, outputDir].find((folder) => isPathAllowed(path, folder))
  }

  /**
   * Returns the task's folder that contains an entry to delete. If that is a link, its own path counts, not its
   * target.
   */
  private rootOfEntry(path: string): string | undefined {
    const folder = fixedFolder(path) ?? '/'
    return (folder === path ? this.rootOf(dirname(path)) : undefined) ?? this.rootOf(folder)
  }

  /** Returns the original paths of files that the command line has moved to a path or, if recursive, below it. */
  private sourcesOf(path: string, isRecursive: boolean): string[] {
    const sources = this.moved.flatMap(({ from, to }) => {
      if (isSubPath(path, to)) return isRecursive || isSubPath(to, path) ? [from] : []
      if (!isSubPath(to, path)) return []
      return [/[*?[]/.test(from) ? from : join(from, relative(to, path))]
    })
    return [...new Set(sources)]
  }

  /** Resolves the links that the command line creates. Deleting a link doesn't affect its target. */
  private throughLinks(path: string, isFollowed: boolean): string {
    const parts = path.split('/')
    for (const [link, to] of this.links) {
      const depth = link.split('/').length
      if (parts.length < depth || (parts.length === depth && !isFollowed)) continue
      const start = parts.slice(0, depth).join('/')
      const isLink = start === link || (/[*?[{]/.test(start) && globMatcher(start)(link.slice(1)))
      // The target can be another link. A link to itself is ignored.
      if (isLink && to !== link) return this.throughLinks([to, ...parts.slice(depth)].join('/'), isFollowed)
    }
    return path
  }
}

/** Whether a path that is only known in parts can be that of a file. */
function canMatch(path: string, file: string): boolean {
  const end = Math.max(...['*', '?', ']', unknownPart].map((mark) => path.lastIndexOf(mark)))
  return file.endsWith(path.slice(end + 1))
}

/** Words with which programs create databases and containers. */
const creates = /creat|^(?:run|up)$/

const harmlessDevice =
  /^\/dev\/(?:null|zero|full|u?random|tty|std(?:in|out|err)|fd\/\d+|pts\/\d+|(?:shm|tcp|udp)\/.*)$/

function isGitEffect(effect: Effect): effect is GitEffect {
  return /^(?:clean|restore|commits|track|switch)$/.test(effect.kind)
}

function isLasting(effect: Effect): effect is LastingEffect {
  return Object.hasOwn(reasons, effect.kind)
}

function isPermanentLoss(finding: Finding | undefined): boolean {
  return finding?.kind !== 'deletion' || finding.deletes.some(({ isLost }) => isLost)
}

function confirm(reason: string): Loss & { kind: 'confirm' } {
  return { kind: 'confirm', reason }
}

/** Whether backups exclude a path that can't be created again, such as a repository or ignored files. */
function isExcludedFromBackups(path: string, root: string): boolean {
  const way = relative(root, path).split(sep).join('/')
  if (/(?:^|\/)(?:\.git|\.hg|\.svn|\.rezazevar)(?:\/(?!.*\.lock$)|$)/.test(way)) return true
  const names = way.split('/')
  const at = names.findIndex((name) => name === 'bin' || name === 'obj')
  return at >= 0 && isIgnoredBuild(names.slice(0, at + 1).join('/'), names[at]!, readIgnoreRules(root, ''))
}

/** Returns the reason if a path must never be deleted. */
function forbiddenReason(path: string): string | undefined {
  if (path === parse(path).root) return `禁止删除文件系统根目录 ${path}`
  if (isSubPath(path, homeFolder())) return '禁止删除用户主目录'
  const appRoot = getAppRoot()
  return appRoot && (isSubPath(appRoot, path) || isSubPath(path, appRoot))
    ? '禁止删除应用自身目录'
    : undefined
}
