import { constants, createReadStream, type Stats } from 'node:fs'
import {
  access,
  chmod,
  copyFile,
  link,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  rename,
  rm,
  rmdir,
} from 'node:fs/promises'
import { symlink, unlink, utimes } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { mergeTexts } from '../../../shared/text/diff/mergeTexts'
import { messageOf } from '../../../shared/result'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { writeWhole } from '../../base/files/writeWhole'
import { decodeText, encodeText, textOf } from '../files/textFormat'
import type { Change, ChangeLog, Version } from './ChangeLog'
import { fileQueue } from './fileQueue'

/** A change that still stands after an undo. */
export interface LeftChange {
  id: string
  error: string
  /** Others have changed the same place, and the user has to say whether that may go too. */
  changedSince?: true
}

export interface UndoOutcome {
  /** The changes that were taken back. */
  undone: Change[]
  left: LeftChange[]
  /** Where everything lies that the undo has replaced or removed. */
  kept?: string
}

/** What will lie at a path: what lies somewhere now, a kept version, a text, or nothing. */
type Planned = { at: string } | { version: Version } | { text: Buffer } | null

/**
 * Takes changes back as one: first it is worked out what will lie at each path, then the disk follows. What others
 * have changed in the files stays, except at the same place when the user allows that.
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
  return whileAlone([...new Set(paths)].toSorted(), async () => {
    const undo = new Undo(log, mayReplace)
    // Another undo may have been quicker.
    for (const command of newestFirst(changes.filter(({ id }) => log.get(id)))) await undo.plan(command)
    const outcome = await undo.carryOut()
    const unknown = ids.filter((id) => !changes.some((change) => change.id === id))
    return {
      ...outcome,
      left: [...outcome.left, ...unknown.map((id) => ({ id, error: '已经没有可撤销的记录' }))],
    }
  })
}

/** What one command has changed goes back at once. */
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
  /** How each path was when the undo was planned: what somebody writes there later is noticed. */
  private readonly seen = new Map<string, string>()
  /** Files that could not be moved back: nothing may take their place. */
  private readonly stuck = new Set<string>()

  constructor(
    private readonly log: ChangeLog,
    private readonly mayReplace: boolean,
  ) {}

  async plan(changes: readonly Change[]): Promise<void> {
    const results = new Map<string, Planned>()
    const moves = new Map<Change, Planned>()
    for (const change of changes) {
      if (isNewFolder(change)) continue // it goes once it is empty
      const here = await this.contentAt(change.path)
      if (change.movedFrom !== undefined) {
        // An undo that was cut off may have moved it back already.
        const isBack =
          !here && (await this.isVersion(await this.contentAt(change.movedFrom), change.after ?? null))
        if (here) moves.set(change, here)
        if (here || isBack) results.set(change.path, change.before && { version: change.before })
        else this.leave(change, '文件已经不在移动后的位置')
        continue
      }
      const restored = await this.without(change, here)
      if (restored !== undefined) results.set(change.path, restored)
      else if (this.mayReplace) results.set(change.path, change.before && { version: change.before })
      else this.leaveChanged(change)
    }
    for (const [path, content] of results) await this.requireCopy(path, content, changes, results, moves)
    await this.clearWay(results, moves)
    for (const [path, content] of results) this.planned.set(path, content)
    for (const [{ movedFrom = '' }, content] of moves) this.planned.set(movedFrom, content)
    for (const change of changes)
      if (results.has(change.path) || isNewFolder(change))
        for (const path of [change.path, change.movedFrom ?? change.path])
          this.taken.set(path, [...new Set([...(this.taken.get(path) ?? []), change])])
  }

  async carryOut(): Promise<UndoOutcome> {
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
    const closeFolders = await openFolders([...open.keys(), ...sources])
    await sideBySide([...open.keys()], (path) =>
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
    await sideBySide(
      [...open].filter((entry) => !isFolder(entry)),
      write,
    )
    await this.giveBackDates()
    await closeFolders()
    return this.end()
  }

  private async contentAt(path: string): Promise<Planned> {
    const planned = this.planned.get(path)
    if (planned !== undefined)
      return planned && 'version' in planned && planned.version.isFolder ? null : planned
    const found = await lstat(path).catch(ignoreAbsent)
    if (!this.seen.has(path)) this.seen.set(path, stateOf(found))
    return found && !found.isDirectory() ? { at: path } : null
  }

  /** What the path would hold without this change; undefined when others changed the same place. */
  private async without({ before, after = null }: Change, here: Planned): Promise<Planned | undefined> {
    if (before?.isFolder || (await this.isVersion(here, after))) return before && { version: before }
    if (await this.isVersion(here, before)) return here // somebody has brought it back already
    const [now, old, changed] = [
      await this.bytesOf(here),
      await this.bytesKept(before),
      await this.bytesKept(after),
    ]
    const text = takeBack(now, old, changed, this.mayReplace)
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
      // A large file has no copy, and another number on another disk.
      const isSameFile = version.inode === found.ino || version.copy === undefined
      if (isSameFile && version.modified === found.mtimeMs) return true
    }
    const [one, other] = [await this.bytesOf(here), await this.bytesKept(version)]
    return one !== undefined && other !== undefined && one.equals(other)
  }

  private async bytesOf(here: Planned): Promise<Buffer | undefined> {
    if (!here) return undefined
    if ('text' in here) return here.text
    return 'version' in here ? this.bytesKept(here.version) : readAsOwner(here.at)
  }

  private async bytesKept(version: Version | null): Promise<Buffer | undefined> {
    if (version?.copy === undefined) return undefined
    return readFile(this.log.copyPath(version.copy)).catch(ignoreAbsent)
  }

  /** A change stands as long as nothing can take its place. */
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
    const isThere = copy !== undefined && (await lstat(this.log.copyPath(copy)).catch(ignoreAbsent))
    if (isThere) return
    const change = changes.find((each) => each.path === path)!
    results.delete(path)
    moves.delete(change)
    this.leave(change, '没有这个文件以前的副本，无法恢复')
  }

  /** A file that was moved goes back only where nothing lies in its place. */
  private async clearWay(results: Map<string, Planned>, moves: Map<Change, Planned>): Promise<void> {
    for (let isSettled = false; !isSettled;) {
      isSettled = true
      for (const change of moves.keys()) {
        const place = change.movedFrom!
        const there = results.has(place) ? results.get(place)! : await this.contentAt(place)
        // Where names differ by case alone, the old one may lead to the moved file itself.
        if (
          !there ||
          (this.mayReplace && !results.has(place)) ||
          (await isSameFile(there, moves.get(change)!))
        )
          continue
        moves.delete(change)
        results.delete(change.path)
        this.leaveChanged(change)
        isSettled = false
      }
    }
  }

  /** Keeps what the undo is about to replace or remove. To be called right before that, since others go on writing. */
  private async keep(path: string, top: string, isRemoved = false): Promise<void> {
    const found = await lstat(path).catch(ignoreAbsent)
    if (!found || found.isDirectory()) return
    if (!this.mayReplace && stateOf(found) !== this.seen.get(path)) throw new ChangedSince()
    this.kept ??= { folder: join(this.log.replacedFolder(), this.log.newId()), files: [] }
    const place = join(this.kept.folder, relative(top, path))
    await mkdir(dirname(place), { recursive: true, mode: 0o700 })
    // Only a file that nobody writes to any more may share its content with the kept one.
    const isShared = (isRemoved || found.isSymbolicLink()) && (await link(path, place).then(always, never))
    if (found.isSymbolicLink() && !isShared) await symlink(await readlink(path), place)
    else if (!isShared) await copyAsOwner(path, place, found.mode)
    this.kept.files.push(place)
  }

  /** By way of other names where files have changed places with one another. */
  private async move(open: Map<string, Planned>, top: string, attempt: Attempt): Promise<void> {
    const waiting = new Map(
      [...open].flatMap(([to, content]) => (content && 'at' in content ? [[to, content.at]] : [])),
    )
    const stepBack = await this.stepAside(waiting, top, attempt)
    while (waiting.size > 0) {
      const sources = new Set(waiting.values())
      const free = [...waiting].filter(([to]) => !sources.has(to))
      for (const [to] of free) waiting.delete(to)
      await sideBySide(free, async ([to, from]) => {
        await attempt(to, async () => {
          await this.makeFolder(dirname(to))
          await this.keep(to, top)
          await moveFile(from, to)
        })
        if (!open.has(to)) this.stuck.add(from)
      })
      const [first] = waiting
      if (free.length > 0 || !first) continue
      const [to, from] = first
      const aside = join(dirname(from), `${this.log.newId()}-${basename(from)}`)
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
   * Moves files aside that lie where a folder has to be, or have to go where a folder lies now. Returns what puts them
   * into their places once the others have moved.
   */
  private async stepAside(
    waiting: Map<string, string>,
    top: string,
    attempt: Attempt,
  ): Promise<() => Promise<void>> {
    const folders = new Set([...waiting.keys()].flatMap((path) => foldersBetween(top, path)))
    const aside: { to: string; from: string; at: string }[] = []
    for (const [to, from] of waiting) {
      const isOnFolder = (await lstat(to).catch(ignoreAbsent))?.isDirectory()
      if (!isOnFolder && !folders.has(from)) continue
      waiting.delete(to)
      const at = join(dirname(isOnFolder ? to : from), `${this.log.newId()}-${basename(from)}`)
      await attempt(to, async () => {
        await moveFile(from, at)
        aside.push({ to, from, at })
      })
    }
    return async () => {
      for (const { to, from, at } of aside)
        await attempt(to, async () => {
          try {
            await this.makeFolder(dirname(to))
            if ((await lstat(to).catch(ignoreAbsent))?.isDirectory()) await removeEmpty(to)
            await this.keep(to, top)
            await moveFile(at, to)
          } catch (error) {
            await this.makeFolder(dirname(from))
            await moveFile(at, from)
            throw error
          }
        })
    }
  }

  /** A file that was moved may have other rights since, and another disk may know its date less exactly. */
  private async giveBackDates(): Promise<void> {
    const moved = [...new Set([...this.taken.values()].flat())]
    await sideBySide(moved, async ({ movedFrom = '', former, after }) => {
      const found = former && (await lstat(movedFrom).catch(ignoreAbsent))
      if (!found?.isFile()) return
      const mode = found.mode & 0o7777
      if (mode === after?.mode && mode !== former!.mode) await chmod(movedFrom, former!.mode)
      if (isLeftAs(found, after)) await giveDate(movedFrom, former!)
    })
  }

  private async write(path: string, content: { version: Version } | { text: Buffer }): Promise<void> {
    const found = await lstat(path).catch(ignoreAbsent)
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
    await this.makeFolder(dirname(path))
    // A folder that stands in the way is only taken away when nothing lies in it.
    if (found?.isDirectory()) await removeEmpty(path)
    else if (found?.isSymbolicLink() || (found && link !== undefined)) await unlink(path)
    if (link !== undefined) return symlink(link, path)
    // A file that was closed to its owner can't be written before it is open again.
    if (found?.isFile()) await chmod(path, found.mode | 0o600)
    await writeWhole(path, piecesOf(this.log.copyPath(copy!)), mode)
    if (mode !== undefined) await chmod(path, mode)
    await giveDate(path, content.version)
  }

  /** Folders that went with their files come back with the rights that they had. */
  private async makeFolder(path: string): Promise<void> {
    if (await lstat(path).catch(ignoreAbsent)) return
    await this.makeFolder(dirname(path))
    await mkdir(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
  }

  private async end(): Promise<UndoOutcome> {
    const failed = new Set(this.left.map(({ id }) => id))
    const undone = [...new Set([...this.taken.values()].flat())].filter(({ id }) => !failed.has(id))
    await this.log.drop(undone)
    await this.log.drop(await this.settleFolders(undone))
    const { folder, files = [] } = this.kept ?? {}
    return { undone, left: this.left, ...(folder && { kept: files.length === 1 ? files[0] : folder }) }
  }

  /** Folders follow their files: those that were made for them go when they are empty, those that went come back. */
  private async settleFolders(undone: readonly Change[]): Promise<Change[]> {
    const settled: Change[] = []
    for (const command of newestFirst(undone.filter(({ command }) => command !== undefined))) {
      const changes = this.log.ofCommand(command[0]!.command!)
      const isWhole = changes.every(({ isSide }) => isSide)
      // A later command may have changed the rights of the same folders.
      const folders = command.filter(({ before, after }) => (before ?? after)?.isFolder)
      // The deepest first: a folder may be closed to its owner.
      const all = [...(isWhole ? changes : []), ...folders].toSorted((a, b) => b.path.length - a.path.length)
      for (const change of all) await settle(change)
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
        if (!made?.after?.isFolder || !(await rmdir(path).then(always, never))) break
        settled.push(made)
      }
    return settled
  }

  private leave({ id }: Change, error: string): void {
    this.left.push({ id, error })
  }

  private leaveChanged({ id }: Change): void {
    this.left.push({ id, error: new ChangedSince().message, changedSince: true })
  }

  private fail(path: string, error: unknown): void {
    for (const change of this.taken.get(path) ?? [])
      if (this.left.some(({ id }) => id === change.id)) continue
      else if (error instanceof ChangedSince) this.leaveChanged(change)
      else this.leave(change, messageOf(error))
  }
}

/** Notes why a step has failed, and goes on. */
type Attempt = (path: string, step: () => Promise<void>) => Promise<void>

class ChangedSince extends Error {
  override readonly message = '文件在这次修改之后又有改动'
}

function isNewFolder({ before, after }: Change): boolean {
  return !before && after?.isFolder === true
}

const always = () => true
const never = () => false

function isAt(content: Planned, path: string): boolean {
  return content !== null && 'at' in content && content.at === path
}

/** Empty when there is no file. */
function stateOf(found: Stats | undefined): string {
  return found && !found.isDirectory() ? `${found.ino} ${found.size} ${found.mtimeMs}` : ''
}

async function isSameFile(one: Planned, other: Planned): Promise<boolean> {
  if (!one || !other || !('at' in one) || !('at' in other)) return false
  const [a, b] = await Promise.all([lstat(one.at), lstat(other.at)])
  return a.ino === b.ino && a.dev === b.dev && a.nlink === 1
}

/** A film fits into no buffer. */
const piecesOf = (path: string): AsyncIterable<Buffer> => ({
  [Symbol.asyncIterator]: () => createReadStream(path, { highWaterMark: 1 << 20 })[Symbol.asyncIterator](),
})

/** Lets files come and go in folders that are closed to their owner. The function that it returns closes them again. */
async function openFolders(files: readonly string[]): Promise<() => Promise<void>> {
  const opened = new Map<string, number>()
  for (const folder of new Set(files.map((file) => dirname(file)))) {
    const found = await lstat(folder).catch(ignoreAbsent)
    const isOpen = await access(folder, constants.W_OK | constants.X_OK).then(always, never)
    if (!found || isOpen || !found.isDirectory()) continue
    const isNowOpen = await chmod(folder, found.mode | 0o700).then(always, never)
    if (isNowOpen) opened.set(folder, found.mode)
  }
  return async () => {
    for (const [folder, mode] of opened) await chmod(folder, mode).catch(never) // gone meanwhile
  }
}

/** Brings back a folder that went with its files, and its rights, or the mere date of a file. */
async function settle({ path, before, after }: Change): Promise<void> {
  const found = await lstat(path).catch(ignoreAbsent)
  if (before && !before.isFolder) {
    if (isLeftAs(found, after)) await giveDate(path, before)
    return
  }
  if (found && !found.isDirectory()) return
  if (!before) return void (await rmdir(path).catch(never)) // others have files there now
  await mkdir(path, { recursive: true }).catch(never)
  if (before.mode !== undefined) await chmod(path, before.mode).catch(never)
}

/** A folder in which others have files stays, and the call fails. */
async function removeEmpty(folder: string): Promise<void> {
  for (const name of await readdir(folder)) await removeEmpty(join(folder, name))
  await rmdir(folder)
}

/** Whether a file still has the size and the date that a change has left. */
function isLeftAs(found: Stats | undefined, after: Version | null | undefined): boolean {
  return found?.size === after?.size && Math.abs((found?.mtimeMs ?? 0) - (after?.modified ?? 0)) < 1
}

async function giveDate(path: string, { modified }: { modified?: number }): Promise<void> {
  if (modified !== undefined) await utimes(path, Date.now() / 1000, modified / 1000)
}

async function remove(path: string): Promise<void> {
  const found = await lstat(path).catch(ignoreAbsent)
  if (found && !found.isDirectory()) await rm(path)
}

/** With its dates, also to another disk. */
async function moveFile(from: string, to: string): Promise<void> {
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    const { atimeMs, mtimeMs, mode } = await lstat(from)
    await writeWhole(to, piecesOf(from), mode)
    await utimes(to, atimeMs / 1000, mtimeMs / 1000)
    await unlink(from)
  }
}

/** Also a file whose rights were taken away, which then gets none back. */
async function readAsOwner(path: string): Promise<Buffer | undefined> {
  const { mode } = await lstat(path)
  return asOwner(path, mode, () => readFile(path))
}

async function copyAsOwner(from: string, to: string, mode: number): Promise<void> {
  await asOwner(from, mode, () => copyFile(from, to, constants.COPYFILE_FICLONE))
}

async function asOwner<Answer>(path: string, mode: number, read: () => Promise<Answer>): Promise<Answer> {
  const isOpen = await access(path, constants.R_OK).then(always, never)
  if (isOpen) return read()
  await chmod(path, mode | 0o400)
  return read().finally(() => chmod(path, mode))
}

/** A text without the change from `before` to `after`; undefined when others have changed the same lines and may not lose that. */
function takeBack(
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

function commonFolder(paths: readonly string[]): string {
  let folder = dirname(paths[0] ?? '/')
  while (!paths.every((path) => path.startsWith(join(folder, '/')))) folder = dirname(folder)
  return folder
}

function foldersBetween(top: string, path: string): string[] {
  const folders: string[] = []
  for (let folder = dirname(path); folder.length > top.length; folder = dirname(folder)) folders.push(folder)
  return folders
}

const atOnce = 8

/** Most of the time goes by while the disk writes. */
async function sideBySide<Item>(items: readonly Item[], work: (item: Item) => Promise<void>): Promise<void> {
  const waiting = items.values()
  const worker = async () => {
    for (const item of waiting) await work(item)
  }
  await Promise.all(Array.from({ length: atOnce }, worker))
}

/** Nobody else changes these files meanwhile. Whoever waits for several takes them in the same order. */
function whileAlone<Answer>(paths: readonly string[], work: () => Promise<Answer>, at = 0): Promise<Answer> {
  const path = paths[at]
  return path === undefined ? work() : fileQueue.run(path, () => whileAlone(paths, work, at + 1))
}
