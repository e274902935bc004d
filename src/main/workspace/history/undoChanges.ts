import { existsSync, type Stats } from 'node:fs'
import {
  chmod,
  cp,
  link,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  rm,
  rmdir,
  symlink,
  unlink,
  utimes,
} from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { ignoreMissing, isFolder } from '../../base/files/fileEntry'
import { commonFolder, foldersUpFrom } from '../../base/files/paths'
import { flushFiles, sharedFlush } from '../../base/files/flushFiles'
import { renamePatiently } from '../../base/files/renamePatiently'
import { copyWhole, makeFolder, writeWhole } from '../../base/files/writeWhole'
import { inParallel } from '../../../shared/inParallel'
import type { Change, ChangeLog, Version } from './ChangeLog'
import { fileQueue } from './fileQueue'
import { copyAsOwner, openFolders } from './ownerAccess'
import { withoutEarlier } from './withoutEarlier'
import { asidePath, type LeftChange, type Planned, stateOf, UndoPlan, type Written } from './UndoPlan'

export interface UndoOutcome {
  /** The changes that were reverted. */
  undone: Change[]
  /** Changes of folders and modification times that were reverted along with them. */
  sides: Change[]
  left: LeftChange[]
  /** The file or folder that contains everything the undo has replaced or removed. */
  kept?: string
}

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
  // Another undo may revert some of them meanwhile.
  const outcome = await revert(log, changes, { mayReplace, isOpen: ({ id }) => log.get(id) !== undefined })
  const unknown = ids.filter((id) => !changes.some((change) => change.id === id))
  const left = [...outcome.left, ...unknown.map((id) => ({ id, error: '已经没有可撤销的记录' }))]
  return { ...outcome, left }
}

/**
 * Makes undone changes again, by reverting the opposite of each. What others have changed since stays, unless it is in
 * the same lines.
 */
export async function redoChanges(log: ChangeLog, changes: readonly Change[]): Promise<UndoOutcome> {
  const known = changes.filter(({ after }) => after !== undefined)
  const opposites = known.map((change) => oppositeOf(change, known))
  const outcome = await revert(log, opposites, { mayReplace: true })
  const redone = new Set(outcome.undone.map(({ id }) => id))
  return { ...outcome, undone: known.filter(({ id }) => redone.has(id)) }
}

function oppositeOf(change: Change, all: readonly Change[]): Change {
  const { path, time, before, after = null, movedFrom, former } = change
  // The newest change is reverted first, so the oldest one has to look like it.
  const opposite = { ...change, taskId: '', time: -time }
  if (movedFrom === undefined) return { ...opposite, before: after, after: before }
  // The command may have put something else in the place of the moved file.
  const instead = all.find((each) => each.command === change.command && each.path === movedFrom)
  const there = { mode: after?.mode ?? 0, modified: after?.modified ?? 0 }
  const here = after && { ...after, ...former }
  return {
    ...opposite,
    path: movedFrom,
    movedFrom: path,
    before: instead?.after ?? null,
    after: here,
    former: there,
  }
}

interface RevertOptions {
  mayReplace: boolean
  isOpen?(change: Change): boolean
}

async function revert(
  log: ChangeLog,
  changes: readonly Change[],
  { mayReplace, isOpen = () => true }: RevertOptions,
): Promise<UndoOutcome> {
  const paths = changes.flatMap(({ path, movedFrom }) =>
    movedFrom === undefined ? [path] : [path, movedFrom],
  )
  return withFilesLocked([...new Set(paths)].toSorted(), async () => {
    const closeFolders = await openFolders(paths)
    let undo: Undo
    let plan: UndoPlan
    try {
      plan = await planUndo(log, changes.filter(isOpen), mayReplace)
      undo = new Undo(log, plan)
      await undo.changeFiles()
    } finally {
      await closeFolders()
    }
    const { undone, sides, kept } = await undo.finish()
    return { undone, sides, left: plan.left, ...(kept && { kept }) }
  })
}

/** Plans again without the changes whose former content turns out to be missing or damaged. */
async function planUndo(log: ChangeLog, changes: readonly Change[], mayReplace: boolean): Promise<UndoPlan> {
  const withoutCopy = new Set<Change>()
  for (;;) {
    const plan = new UndoPlan(log, mayReplace, withoutCopy)
    for (const command of newestFirst(changes)) await plan.add(command)
    const found = await plan.findWithoutCopy()
    if (found.length === 0) return plan
    for (const change of found) withoutCopy.add(change)
  }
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

/** Changes the files as planned. */
class Undo {
  /** What is still to be done. A path is removed if its file can't be changed. */
  private readonly open: Map<string, Planned>
  /** The folder that contains all changed files. */
  private readonly top: string
  private keptFolder: string | undefined
  private readonly keptFiles: string[] = []
  /** The copies that were made in advance, with the state of each file at that time. */
  private readonly copied = new Map<string, { place: string; state: string }>()
  /** The ids of the changes that are undone. */
  private readonly gone = new Set<string>()
  /** Folders that existed before all undone changes, so they must stay. */
  private readonly restoredFolders = new Set<string>()
  /** Files that couldn't be moved back, so nothing may overwrite them. */
  private readonly stuck = new Set<string>()
  private readonly flush = sharedFlush()

  constructor(
    private readonly log: ChangeLog,
    private readonly plan: UndoPlan,
  ) {
    this.open = new Map([...plan.contents].filter(([path, content]) => !isAt(content, path)))
    this.top = commonFolder([...this.open.keys()])
  }

  async changeFiles(): Promise<void> {
    const sources = new Set(
      [...this.open.values()].flatMap((content) =>
        content && 'at' in content ? [content.at] : (content?.from ?? []),
      ),
    )
    await this.copyReplaced()
    await this.restoreBeforeMoves()
    await inParallel([...this.open], atOnce, ([path, content]) =>
      this.attempt(path, async () => {
        if (content !== null || sources.has(path)) return
        await this.keep(path, true)
        await remove(path)
      }),
    )
    await this.move()
    const write = ([path, content]: [string, Planned]) =>
      this.attempt(path, async () => {
        if (!content || 'at' in content) return
        await this.keep(path)
        await this.write(path, content)
      })
    const isFolder = ([, content]: [string, Planned]) =>
      content !== null && 'version' in content && content.version.isFolder === true
    const folders = [...this.open].filter(isFolder)
    const files = [...this.open].filter((entry) => !isFolder(entry))
    for (const folder of folders.toSorted(([a], [b]) => a.length - b.length)) await write(folder)
    await inParallel(files, writesAtOnce, write)
    await this.restoreMovedFiles()
  }

  /** Updates the log and then restores the folders. Returns the reverted changes and where replaced files are kept. */
  async finish(): Promise<Pick<UndoOutcome, 'undone' | 'sides' | 'kept'>> {
    const failed = new Set(this.plan.left.map(({ id }) => id))
    const undone = this.plannedChanges().filter(({ id }) => !failed.has(id))
    // A change may only be forgotten once a power failure can no longer bring it back.
    const changed = [...this.open].flatMap(([path, content]) =>
      content && 'at' in content ? [path, content.at] : [path],
    )
    await flushFiles([...new Set(changed.map((path) => dirname(path)))])
    await this.restoreModes(undone)
    for (const { id } of undone) this.gone.add(id)
    const settled = await this.restoreFolders(undone)
    const all = [...new Set([...undone, ...settled])]
    await this.takeOut(all)
    const sides = all.filter((change) => !change.isUndone && !undone.includes(change))
    const isNewFolder = ({ time, before, after }: Change) => time > 0 && !before && after?.isFolder === true
    const used = all.some(isNewFolder) ? this.log.foldersInUse(this.gone) : new Set<string>()
    // A new folder is removed with the last change inside it, which may be undone later.
    const isLeft = (change: Change) =>
      isNewFolder(change) &&
      !this.restoredFolders.has(change.path) &&
      (used.has(change.path) || isFolder(change.path))
    await this.log.replace(all.filter(isLeft).map((change) => ({ ...change, isUndone: true })))
    await this.log.drop(all.filter((change) => !isLeft(change)))
    return { undone, sides, kept: this.keptFiles.length === 1 ? this.keptFiles[0] : this.keptFolder }
  }

  /** Restores the modes of files whose content others have changed since. */
  private async restoreModes(undone: readonly Change[]): Promise<void> {
    for (const { path, before, after } of undone.toSorted((a, b) => b.time - a.time)) {
      const content = this.plan.contents.get(path)
      if (!content || 'version' in content || before?.mode === undefined || before.mode === after?.mode)
        continue
      const found = await lstat(path).catch(ignoreMissing)
      if (found?.isFile() && (found.mode & 0o7777) === after?.mode) await chmod(path, before.mode)
    }
  }

  /** Changes the records of later changes as if the undone ones had never been made. */
  private async takeOut(undone: readonly Change[]): Promise<void> {
    for (const change of undone) this.gone.add(change.id)
    for (const command of newestFirst(undone)) {
      const changed = new Map<string, Change>()
      // If a command has replaced a folder by a file, or the reverse, the new entry is taken out first.
      for (const change of command.toSorted((a, b) => Number(Boolean(a.before)) - Number(Boolean(b.before))))
        for (const later of this.log.after(change)) {
          if (this.gone.has(later.id)) continue
          const known = changed.get(later.id) ?? later
          // A folder has replaced the deleted file.
          if (change.after === null && !change.before?.isFolder && known.before?.isFolder) break
          // A folder was created after the file had gone, by a change that is no longer recorded.
          if (change.after && !change.after.isFolder && !known.before && known.after?.isFolder) break
          changed.set(later.id, await withoutEarlier(known, change, this.plan, this.log))
          // What was created there afterwards has nothing to do with the undone change.
          const isGone = (later.before && later.after === null) || later.path !== change.path
          if (isGone && (later.before?.isFolder || !this.plan.mayReplace)) break
        }
      await this.log.replace([...changed.values()])
    }
  }

  private plannedChanges(): Change[] {
    return [...new Set([...this.plan.changes.values()].flat())]
  }

  /** Runs a step for a path. If it fails, the path's changes are left as they are. */
  private async attempt(path: string, step: () => Promise<void>): Promise<void> {
    try {
      if (this.stuck.has(path)) throw new Error('这里的文件无法移回原处')
      await step()
    } catch (error) {
      this.leave(path, error)
    }
  }

  /**
   * Leaves the changes of a path as they are. If its former content can't be restored, this includes the changes that the
   * file had after it was moved away.
   */
  private leave(path: string, error: unknown, content = this.open.get(path)): void {
    if (!this.open.delete(path)) return
    this.plan.fail(path, error)
    if (!content || 'at' in content) return
    for (const change of this.plan.changes.get(path) ?? [])
      if (change.movedFrom === path) this.leave(change.path, error, content)
  }

  /** Copies the files that will be replaced, because flushing them together is much faster than one by one. */
  private async copyReplaced(): Promise<void> {
    await inParallel([...this.open], atOnce, async ([path, content]) => {
      const found = content && !('at' in content) && (await lstat(path).catch(ignoreMissing))
      if (!found || !found.isFile()) return
      const place = await this.copyAside(path, found).catch(() => undefined) // `keep` tries again
      if (place) this.copied.set(path, { place, state: stateOf(found) })
    })
    await flushFiles([...this.copied.values()].map(({ place }) => place))
  }

  /**
   * Keeps a copy of a file that is about to be replaced or removed. Called right before that, since others may still
   * write.
   */
  private async keep(path: string, isRemoved = false): Promise<void> {
    const found = await lstat(path).catch(ignoreMissing)
    if (!found || found.isDirectory()) return
    this.plan.requireUnchanged(path, found)
    const copied = this.copied.get(path)
    if (copied?.state === stateOf(found)) return void this.keptFiles.push(copied.place)
    const place = await this.placeAside(path)
    // A hard link is safe only if nobody writes to the file any more.
    const isShared =
      (isRemoved || found.isSymbolicLink()) && (await link(path, place).then(returnTrue, returnFalse))
    if (found.isSymbolicLink() && !isShared) await symlink(await readlink(path), place)
    else if (!isShared) await flushFiles([await this.copyAside(path, found)])
    this.keptFiles.push(place)
  }

  private async copyAside(path: string, { mode }: Stats): Promise<string> {
    const place = await this.placeAside(path)
    await copyAsOwner(path, place, mode)
    return place
  }

  /** Returns where a file is kept. */
  private async placeAside(path: string): Promise<string> {
    this.keptFolder ??= join(this.log.replacedFolder(), this.log.newId())
    // On Windows, the relative path to another disk begins with its letter and a colon.
    const place = join(this.keptFolder, relative(this.top, path).replace(/^(\w):\\/, '$1\\'))
    await mkdir(dirname(place), { recursive: true, mode: 0o700 })
    return place
  }

  /**
   * Restores the content of moved files where they are now. So each of them exists at one of its paths if it can't be
   * moved back, or if the program is killed.
   */
  private async restoreBeforeMoves(): Promise<void> {
    await inParallel([...this.open], writesAtOnce, async ([path, content]) => {
      if (!content || 'at' in content || content.from === undefined || content.from === path) return
      const { from } = content
      await this.attempt(path, async () => {
        await this.keep(from)
        await this.write(from, content)
        this.open.set(path, { at: from })
      })
    })
  }

  /** Moves files back. Files that have swapped paths are moved by way of temporary names. */
  private async move(): Promise<void> {
    const waiting = new Map(
      [...this.open].flatMap(([to, content]) => (content && 'at' in content ? [[to, content.at]] : [])),
    )
    const stepBack = await this.stepAside(waiting)
    while (waiting.size > 0) {
      const sources = new Set(waiting.values())
      const free = [...waiting].filter(([to]) => !sources.has(to))
      for (const [to] of free) waiting.delete(to)
      await inParallel(free, atOnce, async ([to, from]) => {
        await this.attempt(to, async () => {
          await makeFolder(dirname(to))
          await this.keep(to)
          await moveFile(from, to)
        })
        if (!this.open.has(to)) this.stuck.add(from)
      })
      const [first] = waiting
      if (free.length > 0 || !first) continue
      const [to, from] = first
      const aside = asidePath(from)
      await this.attempt(to, () => renamePatiently(from, aside))
      if (this.open.has(to)) waiting.set(to, aside)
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
  private async stepAside(waiting: Map<string, string>): Promise<() => Promise<void>> {
    const folders = new Set([...waiting.keys()].flatMap((path) => foldersUpFrom(dirname(path))))
    const aside: { to: string; from: string; at: string }[] = []
    for (const [to, from] of waiting) {
      const isOnFolder = (await lstat(to).catch(ignoreMissing))?.isDirectory()
      if (!isOnFolder && !folders.has(from)) continue
      waiting.delete(to)
      const at = asidePath(from, dirname(isOnFolder ? to : from))
      await this.attempt(to, async () => {
        await moveFile(from, at)
        aside.push({ to, from, at })
      })
    }
    return async () => {
      for (const { to, from, at } of aside)
        await this.attempt(to, async () => {
          try {
            await makeFolder(dirname(to))
            if ((await lstat(to).catch(ignoreMissing))?.isDirectory()) await removeEmpty(to)
            await this.keep(to)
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
    const moves = new Map<string, Change[]>()
    // Oldest first, so that the place is known to which a file that was moved several times has come back.
    for (const command of newestFirst(this.plannedChanges()).toReversed()) {
      const moved = command.filter(({ movedFrom }) => movedFrom !== undefined)
      const chains = moved.map((change) => [...(moves.get(change.movedFrom!) ?? []), change])
      for (const { movedFrom } of moved) moves.delete(movedFrom!)
      for (const chain of chains) moves.set(chain.at(-1)!.path, chain)
    }
    await inParallel(moves.values(), atOnce, async (changes) => {
      const place = changes[0]!.movedFrom!
      for (const { former, after } of changes.toReversed()) {
        const found = former && (await lstat(place).catch(ignoreMissing))
        if (!found?.isFile()) return
        const mode = found.mode & 0o7777
        if (mode === after?.mode && mode !== former!.mode) await chmod(place, former!.mode)
        if (isLeftAs(found, after)) await setModifiedTime(place, former!)
      }
    })
  }

  private async write(path: string, content: Written): Promise<void> {
    const found = await lstat(path).catch(ignoreMissing)
    if ('text' in content) return writeWhole(path, content.text, { flush: this.flush })
    const { copy, link, isFolder, mode, modified, inode, size } = content.version
    if (isFolder) {
      if (found && !found.isDirectory()) await unlink(path)
      await mkdir(path, { recursive: true })
      if (copy !== undefined)
        await cp(this.log.copyPath(copy), path, { recursive: true, force: false, preserveTimestamps: true })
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
    await copyWhole(this.log.copyPath(copy!), path, { mode, flush: this.flush })
    if (mode !== undefined) await chmod(path, mode)
    await setModifiedTime(path, content.version)
  }

  /**
   * Reverts changes of folders after their files: removes new folders that are empty, and creates deleted ones again.
   */
  private async restoreFolders(undone: readonly Change[]): Promise<Change[]> {
    const settled: Change[] = []
    const ofCommands = [...undone, ...this.leftSides(undone)].filter(({ command }) => command !== undefined)
    for (const command of newestFirst(ofCommands)) {
      const changes = this.log.ofCommand(command[0]!.command!).filter(({ id }) => !this.gone.has(id))
      const isWhole = changes.every(({ isSide }) => isSide)
      // A later command may have changed the permissions of the same folders.
      const folders = command.filter(({ before, after }) => (before ?? after)?.isFolder)
      // Deepest first, because a folder may lose the permission to change its content.
      const all = [...new Set([...(isWhole ? changes : []), ...folders])]
      all.sort((a, b) => b.path.length - a.path.length)
      // A folder that has lost its permissions must be open before those inside it can be restored.
      for (const { path, before } of all.toReversed())
        if (before?.isFolder && isFolder(path))
          await chmod(path, (before.mode ?? 0) | 0o700).catch(returnFalse)
      for (const change of all) await this.restoreSideChange(change)
      if (isWhole) settled.push(...changes)
    }
    const tasks = new Set(undone.map(({ taskId }) => taskId))
    const isMade = ({ id, taskId, before, after, isUndone }: Change) =>
      !before && after?.isFolder && (isUndone || tasks.has(taskId) || this.gone.has(id))
    const isMadeBefore = ({ path, time }: Change) =>
      this.log.of(path).some((change) => isMade(change) && change.time < time)
    const restored = this.restoredFolders
    for (const change of [...undone, ...settled])
      if (change.before?.isFolder && !isMadeBefore(change)) restored.add(change.path)
    const parents = new Set([...undone, ...settled].map(({ path }) => dirname(path)))
    for (const start of [...parents].toSorted((a, b) => b.length - a.length))
      for (let path = start; path !== dirname(path) && !restored.has(path); path = dirname(path)) {
        // Several tasks may have created the folder, one after another.
        const folders = this.log.of(path).filter((change) => isMade(change) && !this.gone.has(change.id))
        if (folders.length === 0 && existsSync(path)) break
        if (folders.length === 0) continue
        await rmdir(path).catch(returnFalse) // it stays if others have files in it
        settled.push(...folders)
      }
    return settled
  }

  /** Returns what is left of tasks that are undone, if that is only folders and modification times. */
  private leftSides(undone: readonly Change[]): Change[] {
    const tasks = new Set(undone.flatMap(({ taskId }) => taskId || []))
    return [...tasks].flatMap((taskId) => {
      const changes = this.log.idsOf([taskId]).map((id) => this.log.get(id)!)
      const left = changes.filter(({ id, isUndone }) => !isUndone && !this.gone.has(id))
      return left.every(({ isSide }) => isSide) ? left : []
    })
  }

  private async hasContent(path: string, version: Version): Promise<boolean> {
    const [now, then] = [await readFile(path).catch(() => undefined), await this.log.readCopy(version)]
    return now !== undefined && then !== undefined && now.equals(then)
  }

  /** Restores a folder with its permissions, or a file that nobody has changed since. */
  private async restoreSideChange({ path, before, after }: Change): Promise<void> {
    const found = await lstat(path).catch(ignoreMissing)
    if (before && !before.isFolder) {
      const isLeft = isLeftAs(found, after)
      if (before.copy !== after?.copy) return isLeft ? this.write(path, { version: before }) : undefined
      // Snapshots leave out that the same content was written once more.
      if (isLeft || (found?.isFile() && found.size === before.size && (await this.hasContent(path, before))))
        await setModifiedTime(path, before)
      return
    }
    if (found && !found.isDirectory()) return
    if (!before) return void (await rmdir(path).catch(returnFalse)) // it stays if others have files in it
    await mkdir(path, { recursive: true }).catch(returnFalse)
    if (before.mode !== undefined) await chmod(path, before.mode).catch(returnFalse)
  }
}

/** Most of the time is spent waiting for the disk. */
const atOnce = 8
/** Written files wait for a common flush. */
const writesAtOnce = 128

const returnTrue = () => true
const returnFalse = () => false

function isAt(content: Planned, path: string): boolean {
  return content !== null && 'at' in content && content.at === path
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
    await renamePatiently(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    const { atimeMs, mtimeMs, mode } = await lstat(from)
    await copyWhole(from, to, { mode })
    await utimes(to, atimeMs / 1000, mtimeMs / 1000)
    await unlink(from)
  }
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
