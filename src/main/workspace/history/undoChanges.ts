import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import {
  chmod,
  link,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  rename,
  rm,
  rmdir,
  symlink,
  unlink,
  utimes,
} from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { mergeTexts } from '../../../shared/text/diff/mergeTexts'
import { failure } from '../../../shared/result'
import { ignoreMissing } from '../../base/files/fileEntry'
import { commonFolder } from '../../base/files/paths'
import { copyWhole, makeFolder, writeWhole } from '../../base/files/writeWhole'
import { decodeText, encodeText, textOf } from '../files/textFormat'
import type { Change, ChangeLog, Version } from './ChangeLog'
import { fileQueue } from './fileQueue'
import { copyAsOwner, openFolders, readAsOwner } from './ownerAccess'

/** A change that an undo has not reverted. */
interface LeftChange {
  id: string
  error: string
  /** Others have changed the same lines since, and the user must confirm that those changes may be lost. */
  changedSince?: true
}

export interface UndoOutcome {
  /** The changes that were reverted. */
  undone: Change[]
  left: LeftChange[]
  /** The file or folder that contains everything the undo has replaced or removed. */
  kept?: string
}

/**
 * The planned content of a path: the file that is now at another path, a stored version, a text, or null for no file.
 */
type Planned = { at: string } | { version: Version } | { text: Buffer } | null

/**
 * Reverts changes together: first plans the content of each path, then changes the files. Changes by others are kept,
 * unless they are in the same lines and `mayReplace` is set.
 */
export async function undoChanges(
  log: ChangeLog,
  ids: readonly string[],
  mayReplace = false,
): Promise<UndoOutcome> {
  await log.open()
  const changes = ids.flatMap((id) => log.get(id) ?? [])
  const paths = changes.flatMap(({ path, movedFrom }) =>
    movedFrom === undefined ? [path] : [path, movedFrom],
  )
  return withFilesLocked([...new Set(paths)].toSorted(), async () => {
    const undo = new Undo(log, mayReplace)
    const closeFolders = await openFolders(paths)
    // Another undo may have reverted some of them meanwhile.
    for (const command of newestFirst(changes.filter(({ id }) => log.get(id)))) await undo.plan(command)
    const outcome = await undo.carryOut(closeFolders)
    const unknown = ids.filter((id) => !changes.some((change) => change.id === id))
    return {
      ...outcome,
      left: [...outcome.left, ...unknown.map((id) => ({ id, error: '已经没有可撤销的记录' }))],
    }
  })
}

/** Groups the changes by command, since a command is reverted as a whole. The newest group comes first. */
function newestFirst(changes: readonly Change[]): Change[][] {
  const groups = new Map<string, Change[]>()
  for (const change of changes.toSorted((a, b) => b.time - a.time)) {
    const key = change.command ?? change.id
    groups.set(key, [...(groups.get(key) ?? []), change])
  }
  return [...groups.values()]
}

class Undo {
  private readonly planned = new Map<string, Planned>()
  private readonly taken = new Map<string, Change[]>()
  private readonly left: LeftChange[] = []
  private kept: { folder: string; files: string[] } | undefined
  /** The state of each path when the undo was planned, by which later writes of others are noticed. */
  private readonly seen = new Map<string, string>()
  /** Files that couldn't be moved back, so nothing may overwrite them. */
  private readonly stuck = new Set<string>()

  constructor(
    private readonly log: ChangeLog,
    private readonly mayReplace: boolean,
  ) {}

  async plan(changes: readonly Change[]): Promise<void> {
    const results = new Map<string, Planned>()
    const moves = new Map<Change, Planned>()
    for (const change of changes) {
      if (isNewFolder(change)) continue // it is removed once it is empty
      const aside = this.planned.has(change.path) ? undefined : await findAside(change)
      const here = aside ?? (await this.contentAt(change.path))
      if (change.movedFrom !== undefined) {
        // An earlier, interrupted undo may have moved the file back already.
        const isBack =
          !here && (await this.isVersion(await this.contentAt(change.movedFrom), change.after ?? null))
        if (here || isBack) moves.set(change, here ?? { at: change.movedFrom })
        if (here || isBack) results.set(change.path, change.before && { version: change.before })
        else this.skip(change, '文件已经不在移动后的位置')
        continue
      }
      const restored = await this.contentWithout(change, here)
      if (restored !== undefined) results.set(change.path, restored)
      else if (this.mayReplace) results.set(change.path, change.before && { version: change.before })
      else this.skipConflict(change)
    }
    for (const [path, content] of results) await this.requireCopy(path, content, changes, results, moves)
    await this.skipBlockedMoves(results, moves)
    for (const [path, content] of results) this.planned.set(path, content)
    for (const [{ movedFrom = '' }, content] of moves) this.planned.set(movedFrom, content)
    for (const change of changes)
      if (results.has(change.path) || isNewFolder(change))
        for (const path of [change.path, change.movedFrom ?? change.path])
          this.taken.set(path, [...new Set([...(this.taken.get(path) ?? []), change])])
  }

  async carryOut(closeFolders: () => Promise<void>): Promise<UndoOutcome> {
    const changed = [...this.planned].filter(([path, content]) => !isAt(content, path))
    const sources = new Set(
      changed.flatMap(([, content]) => (content && 'at' in content ? [content.at] : [])),
    )
    const open = new Map(changed)
    const top = commonFolder(changed.map(([path]) => path))
    const attempt = async (path: string, step: () => Promise<void>) => {
      try {
        if (this.stuck.has(path)) throw new Error('这里的文件无法移回原处')
        await step()
      } catch (error) {
        open.delete(path)
        this.fail(path, error)
      }
    }
    await inParallel([...open.keys()], (path) =>
      attempt(path, async () => {
        if (open.get(path) !== null || sources.has(path)) return
        await this.keep(path, top, true)
        await remove(path)
      }),
    )
    await this.move(open, top, attempt)
    const write = ([path, content]: [string, Planned]) =>
      attempt(path, async () => {
        if (!content || 'at' in content) return
        await this.keep(path, top)
        await this.write(path, content)
      })
    const isFolder = ([, content]: [string, Planned]) =>
      content !== null && 'version' in content && content.version.isFolder === true
    for (const folder of [...open].filter(isFolder).toSorted(([a], [b]) => a.length - b.length))
      await write(folder)
    await inParallel(
      [...open].filter((entry) => !isFolder(entry)),
      write,
    )
    await this.restoreMovedFiles()
    await closeFolders()
    return this.end()
  }

  private async contentAt(path: string): Promise<Planned> {
    const planned = this.planned.get(path)
    if (planned !== undefined)
      return planned && 'version' in planned && planned.version.isFolder ? null : planned
    const found = await lstat(path).catch(ignoreMissing)
    if (!this.seen.has(path)) this.seen.set(path, stateOf(found))
    return found && !found.isDirectory() ? { at: path } : null
  }

  /** Returns the content of a path without this change; undefined if others have changed the same lines. */
  private async contentWithout(
    { before, after = null }: Change,
    here: Planned,
  ): Promise<Planned | undefined> {
    if (before?.isFolder || (await this.isVersion(here, after))) return before && { version: before }
    if (await this.isVersion(here, before)) return here // the former content was restored already
    const [now, old, changed] = [
      await this.bytesOf(here),
      await this.storedBytes(before),
      await this.storedBytes(after),
    ]
    const text = revertText(now, old, changed, this.mayReplace)
    return text && { text }
  }

  private async isVersion(here: Planned, version: Version | null): Promise<boolean> {
    if (!here || !version) return !here && !version
    if ('version' in here) {
      const { copy, link } = here.version
      if (link !== undefined || version.link !== undefined) return link === version.link
      if (copy !== undefined && copy === version.copy) return true
    }
    if ('at' in here) {
      const found = await lstat(here.at)
      if (found.isSymbolicLink()) return version.link === (await readlink(here.at))
      if (version.size !== undefined && version.size !== found.size) return false
      // A large file has no copy, and its inode number changes on another disk.
      const isSameFile = version.inode === found.ino || version.copy === undefined
      if (isSameFile && version.modified === found.mtimeMs) return true
    }
    const [one, other] = [await this.bytesOf(here), await this.storedBytes(version)]
    return one !== undefined && other !== undefined && one.equals(other)
  }

  private async bytesOf(here: Planned): Promise<Buffer | undefined> {
    if (!here) return undefined
    if ('text' in here) return here.text
    return 'version' in here ? this.storedBytes(here.version) : readAsOwner(here.at)
  }

  private async storedBytes(version: Version | null): Promise<Buffer | undefined> {
    if (version?.copy === undefined) return undefined
    return readFile(this.log.copyPath(version.copy)).catch(ignoreMissing)
  }

  /** Skips a change if there is no copy of the former content. */
  private async requireCopy(
    path: string,
    content: Planned,
    changes: readonly Change[],
    results: Map<string, Planned>,
    moves: Map<Change, Planned>,
  ): Promise<void> {
    if (!content || !('version' in content)) return
    const { copy, link, isFolder } = content.version
    if (link !== undefined || isFolder) return
    const isThere = copy !== undefined && (await lstat(this.log.copyPath(copy)).catch(ignoreMissing))
    if (isThere) return
    const change = changes.find((each) => each.path === path)!
    results.delete(path)
    moves.delete(change)
    this.skip(change, '没有这个文件以前的副本，无法恢复')
  }

  /** Skips a moved file if another file now has its former path. */
  private async skipBlockedMoves(results: Map<string, Planned>, moves: Map<Change, Planned>): Promise<void> {
    for (let isSettled = false; !isSettled;) {
      isSettled = true
      for (const change of moves.keys()) {
        const place = change.movedFrom!
        const there = results.has(place) ? results.get(place)! : await this.contentAt(place)
        // On a case-insensitive disk, the former path may lead to the moved file itself.
        if (
          !there ||
          (this.mayReplace && !results.has(place)) ||
          (await isSameFile(there, moves.get(change)!))
        )
          continue
        moves.delete(change)
        results.delete(change.path)
        this.skipConflict(change)
        isSettled = false
      }
    }
  }

  /**
   * Keeps a copy of a file that is about to be replaced or removed. Called right before that, since others may still
   * write.
   */
  private async keep(path: string, top: string, isRemoved = false): Promise<void> {
    const found = await lstat(path).catch(ignoreMissing)
    if (!found || found.isDirectory()) return
    if (!this.mayReplace && stateOf(found) !== this.seen.get(path)) throw new ChangedSince()
    this.kept ??= { folder: join(this.log.replacedFolder(), this.log.newId()), files: [] }
    // On Windows, the relative path to another disk begins with its letter and a colon.
    const place = join(this.kept.folder, relative(top, path).replace(/^(\w):\\/, '$1\\'))
    await mkdir(dirname(place), { recursive: true, mode: 0o700 })
    // A hard link is safe only if nobody writes to the file any more.
    const isShared =
      (isRemoved || found.isSymbolicLink()) && (await link(path, place).then(returnTrue, returnFalse))
    if (found.isSymbolicLink() && !isShared) await symlink(await readlink(path), place)
    else if (!isShared) await copyAsOwner(path, place, found.mode)
    this.kept.files.push(place)
  }

  /** Moves files back. Files that have swapped paths are moved by way of temporary names. */
  private async move(open: Map<string, Planned>, top: string, attempt: Attempt): Promise<void> {
    const waiting = new Map(
      [...open].flatMap(([to, content]) => (content && 'at' in content ? [[to, content.at]] : [])),
    )
    const stepBack = await this.stepAside(waiting, top, attempt)
    while (waiting.size > 0) {
      const sources = new Set(waiting.values())
      const free = [...waiting].filter(([to]) => !sources.has(to))
      for (const [to] of free) waiting.delete(to)
      await inParallel(free, async ([to, from]) => {
        await attempt(to, async () => {
          await makeFolder(dirname(to))
          await this.keep(to, top)
          await moveFile(from, to)
        })
        if (!open.has(to)) this.stuck.add(from)
      })
      const [first] = waiting
      if (free.length > 0 || !first) continue
      const [to, from] = first
      const aside = asidePath(from)
      await attempt(to, () => rename(from, aside))
      if (open.has(to)) waiting.set(to, aside)
      else {
        waiting.delete(to)
        this.stuck.add(from)
      }
    }
    await stepBack()
  }

  /**
   * Moves a file to a temporary name if a folder needs its path, or if a folder is at the path that it must go back
   * to. Returns a function that completes these moves after all others.
   */
  private async stepAside(
    waiting: Map<string, string>,
    top: string,
    attempt: Attempt,
  ): Promise<() => Promise<void>> {
    const folders = new Set([...waiting.keys()].flatMap((path) => foldersBetween(top, path)))
    const aside: { to: string; from: string; at: string }[] = []
    for (const [to, from] of waiting) {
      const isOnFolder = (await lstat(to).catch(ignoreMissing))?.isDirectory()
      if (!isOnFolder && !folders.has(from)) continue
      waiting.delete(to)
      const at = asidePath(from, dirname(isOnFolder ? to : from))
      await attempt(to, async () => {
        await moveFile(from, at)
        aside.push({ to, from, at })
      })
    }
    return async () => {
      for (const { to, from, at } of aside)
        await attempt(to, async () => {
          try {
            await makeFolder(dirname(to))
            if ((await lstat(to).catch(ignoreMissing))?.isDirectory()) await removeEmpty(to)
            await this.keep(to, top)
            await moveFile(at, to)
          } catch (error) {
            await makeFolder(dirname(from))
            await moveFile(at, from)
            throw error
          }
        })
    }
  }

  /** Restores the mode and the exact modification time of moved files; some disks store times less precisely. */
  private async restoreMovedFiles(): Promise<void> {
    const moved = [...new Set([...this.taken.values()].flat())]
    await inParallel(moved, async ({ movedFrom = '', former, after }) => {
      const found = former && (await lstat(movedFrom).catch(ignoreMissing))
      if (!found?.isFile()) return
      const mode = found.mode & 0o7777
      if (mode === after?.mode && mode !== former!.mode) await chmod(movedFrom, former!.mode)
      if (isLeftAs(found, after)) await setModifiedTime(movedFrom, former!)
    })
  }

  private async write(path: string, content: { version: Version } | { text: Buffer }): Promise<void> {
    const found = await lstat(path).catch(ignoreMissing)
    if ('text' in content) return writeWhole(path, content.text)
    const { copy, link, isFolder, mode, modified, inode, size } = content.version
    if (isFolder) {
      if (found && !found.isDirectory()) await unlink(path)
      await mkdir(path, { recursive: true })
      if (mode !== undefined) await chmod(path, mode)
      return
    }
    const isUntouched = found?.ino === inode && found?.mtimeMs === modified && found?.size === size
    if (found?.isFile() && isUntouched && mode !== undefined) return chmod(path, mode)
    await makeFolder(dirname(path))
    // A folder at this path may be removed only if it contains no files.
    if (found?.isDirectory()) await removeEmpty(path)
    else if (found?.isSymbolicLink() || (found && link !== undefined)) await unlink(path)
    if (link !== undefined) return symlink(link, path)
    // The owner may lack the permission to write to the file.
    if (found?.isFile()) await chmod(path, found.mode | 0o600)
    await copyWhole(this.log.copyPath(copy!), path, mode)
    if (mode !== undefined) await chmod(path, mode)
    await setModifiedTime(path, content.version)
  }

  private async end(): Promise<UndoOutcome> {
    const failed = new Set(this.left.map(({ id }) => id))
    const undone = [...new Set([...this.taken.values()].flat())].filter(({ id }) => !failed.has(id))
    await this.log.drop(undone)
    await this.log.drop(await this.restoreFolders(undone))
    const { folder, files = [] } = this.kept ?? {}
    return { undone, left: this.left, ...(folder && { kept: files.length === 1 ? files[0] : folder }) }
  }

  /**
   * Reverts changes of folders after their files: removes new folders that are empty, and creates deleted ones again.
   */
  private async restoreFolders(undone: readonly Change[]): Promise<Change[]> {
    const settled: Change[] = []
    for (const command of newestFirst(undone.filter(({ command }) => command !== undefined))) {
      const changes = this.log.ofCommand(command[0]!.command!)
      const isWhole = changes.every(({ isSide }) => isSide)
      // A later command may have changed the permissions of the same folders.
      const folders = command.filter(({ before, after }) => (before ?? after)?.isFolder)
      // Deepest first, because a folder may lose the permission to change its content.
      const all = [...(isWhole ? changes : []), ...folders].toSorted((a, b) => b.path.length - a.path.length)
      // A folder that has lost its permissions must be open before those inside it can be restored.
      for (const { path, before } of all.toReversed())
        if (before?.isFolder) await chmod(path, (before.mode ?? 0) | 0o700).catch(returnFalse) // deleted
      for (const change of all) await this.restoreSideChange(change)
      if (isWhole) settled.push(...changes)
    }
    const isSettled = new Set(settled)
    const tasks = new Set(undone.map(({ taskId }) => taskId))
    const parents = new Set(undone.map(({ path }) => dirname(path)))
    for (const start of [...parents].toSorted((a, b) => b.length - a.length))
      for (let path = start; ; path = dirname(path)) {
        const made = this.log
          .of(path)
          .findLast((each) => !each.before && tasks.has(each.taskId) && !isSettled.has(each))
        if (!made?.after?.isFolder || !(await rmdir(path).then(returnTrue, returnFalse))) break
        settled.push(made)
      }
    return settled
  }

  /** Restores a folder with its permissions, or a file that nobody has changed since. */
  private async restoreSideChange({ path, before, after }: Change): Promise<void> {
    const found = await lstat(path).catch(ignoreMissing)
    if (before && !before.isFolder) {
      if (!isLeftAs(found, after)) return
      if (before.copy === after?.copy) await setModifiedTime(path, before)
      else await this.write(path, { version: before })
      return
    }
    if (found && !found.isDirectory()) return
    if (!before) return void (await rmdir(path).catch(returnFalse)) // it stays if others have files in it
    await mkdir(path, { recursive: true }).catch(returnFalse)
    if (before.mode !== undefined) await chmod(path, before.mode).catch(returnFalse)
  }

  private skip({ id }: Change, error: string): void {
    this.left.push({ id, error })
  }

  private skipConflict({ id }: Change): void {
    this.left.push({ id, error: new ChangedSince().message, changedSince: true })
  }

  private fail(path: string, error: unknown): void {
    for (const change of this.taken.get(path) ?? [])
      if (this.left.some(({ id }) => id === change.id)) continue
      else if (error instanceof ChangedSince) this.skipConflict(change)
      else this.skip(change, failure(error).error)
  }
}

/** Runs a step and records its error, if any. */
type Attempt = (path: string, step: () => Promise<void>) => Promise<void>

class ChangedSince extends Error {
  override readonly message = '文件在这次修改之后又有改动'
}

function isNewFolder({ before, after }: Change): boolean {
  return !before && after?.isFolder === true
}

const returnTrue = () => true
const returnFalse = () => false

function isAt(content: Planned, path: string): boolean {
  return content !== null && 'at' in content && content.at === path
}

/** Returns a text that changes with the file; empty if there is no file. */
function stateOf(found: Stats | undefined): string {
  return found && !found.isDirectory() ? `${found.ino} ${found.size} ${found.mtimeMs}` : ''
}

async function isSameFile(one: Planned, other: Planned): Promise<boolean> {
  if (!one || !other || !('at' in one) || !('at' in other)) return false
  const [a, b] = await Promise.all([lstat(one.at), lstat(other.at)])
  return a.ino === b.ino && a.dev === b.dev && a.nlink === 1
}

/** Returns the temporary path of a file that must make room while others move. */
export function asidePath(file: string, folder = dirname(file)): string {
  return join(folder, `${basename(file)}.undo-${createHash('sha256').update(file).digest('hex').slice(0, 8)}`)
}

/** Finds a moved file that an earlier undo has left at its temporary path, because the program was killed. */
async function findAside({ path, movedFrom }: Change): Promise<Planned | undefined> {
  if (movedFrom === undefined) return undefined
  for (const at of [asidePath(path), asidePath(path, dirname(movedFrom))])
    if (await lstat(at).catch(() => undefined)) return { at }
  return undefined
}

/** Removes a folder and its empty subfolders; fails if there is a file in it. */
async function removeEmpty(folder: string): Promise<void> {
  for (const name of await readdir(folder)) await removeEmpty(join(folder, name))
  await rmdir(folder)
}

/** Whether a file still has the size and modification time that a change left it with. */
function isLeftAs(found: Stats | undefined, after: Version | null | undefined): boolean {
  return found?.size === after?.size && Math.abs((found?.mtimeMs ?? 0) - (after?.modified ?? 0)) < 1
}

async function setModifiedTime(path: string, { modified }: { modified?: number }): Promise<void> {
  if (modified !== undefined) await utimes(path, Date.now() / 1000, modified / 1000)
}

async function remove(path: string): Promise<void> {
  const found = await lstat(path).catch(ignoreMissing)
  if (found && !found.isDirectory()) await rm(path)
}

/** Moves a file, also to another disk, and keeps its modification time. */
async function moveFile(from: string, to: string): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    const { atimeMs, mtimeMs, mode } = await lstat(from)
    await copyWhole(from, to, mode)
    await utimes(to, atimeMs / 1000, mtimeMs / 1000)
    await unlink(from)
  }
}

/**
 * Returns a text without the change from `before` to `after`; undefined if it conflicts with others and `mayReplace`
 * is false.
 */
function revertText(
  content: Buffer | undefined,
  before: Buffer | undefined,
  after: Buffer | undefined,
  mayReplace: boolean,
): Buffer | undefined {
  if (!content || !before || !after) return undefined
  const { text, format } = decodeText(content)
  if (!format || text.includes('\0')) return undefined
  const merged = mergeTexts(textOf(after), text, textOf(before), mayReplace)
  return merged === undefined ? undefined : encodeText(merged, format)
}

function foldersBetween(top: string, path: string): string[] {
  const folders: string[] = []
  for (let folder = dirname(path); folder.length > top.length; folder = dirname(folder)) folders.push(folder)
  return folders
}

const atOnce = 8

/** Processes items in parallel, because most of the time is spent waiting for the disk. */
async function inParallel<Item>(items: readonly Item[], work: (item: Item) => Promise<void>): Promise<void> {
  const waiting = items.values()
  const worker = async () => {
    for (const item of waiting) await work(item)
  }
  await Promise.all(Array.from({ length: atOnce }, worker))
}

/**
 * Runs `work` while nobody else changes these files. `paths` must be sorted, so that two calls can't block each
 * other.
 */
function withFilesLocked<Answer>(
  paths: readonly string[],
  work: () => Promise<Answer>,
  at = 0,
): Promise<Answer> {
  const path = paths[at]
  return path === undefined ? work() : fileQueue.run(path, () => withFilesLocked(paths, work, at + 1))
}
