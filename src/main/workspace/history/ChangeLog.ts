import { randomBytes } from 'node:crypto'
import { constants, createReadStream } from 'node:fs'
import {
  appendFile,
  chmod,
  copyFile,
  link,
  mkdir,
  readFile,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { isRecord } from '../../../shared/record'
import { ignoreMissing } from '../../base/files/fileEntry'
import { flushFiles } from '../../base/files/flushFiles'
import { foldersUpFrom } from '../../base/files/paths'
import { copiesIn, copyHash, flushCopies, isFlushed } from '../snapshots/CopyStore'
import { undoLimitMs } from '../../../shared/agent/undoLimitMs'

/** The state of a path at one time. */
export interface Version {
  /** The name of the copy; undefined if none could be made. */
  copy?: string
  /** The target, if the path was a link. */
  link?: string
  isFolder?: true
  mode?: number
  /** Used to recognize an unchanged file without reading it. Times in milliseconds. */
  size?: number
  modified?: number
  inode?: number
}

/** A change of one file or folder. */
export interface Change {
  id: string
  path: string
  /** Empty if the user made the change. */
  taskId: string
  time: number
  /** When the write ended. May be undefined after a restart. */
  ended?: number
  /** When the change was imported from the backups of earlier program versions. */
  adopted?: number
  /** Null if the file didn't exist. */
  before: Version | null
  /** Null if the file was deleted. Undefined until the write ends, and forever if the program was killed during it. */
  after?: Version | null
  /** The path from which a command moved the file, and the mode and modification time that it had there. */
  movedFrom?: string
  former?: { mode: number; modified: number }
  /** An id that all changes of one command share: they are undone together. */
  command?: string
  /** The change was undone, but a folder that it had created still contains files of others. */
  isUndone?: true
  /** A folder or modification time that changed along with other changes, and is restored with them. */
  isSide?: true
}

/**
 * A task's change of a file that the user has undone. `time` is the time of the undo. `change` allows to make it again;
 * earlier versions haven't stored it.
 */
export type UndoneChange = Pick<Change, 'path' | 'taskId' | 'time'> & { change?: Change }

type Line = { change: Change } | { after: [id: string, after: Version | null] } | { gone: string[] }

/**
 * The record of all changes to the user's files: who made them and when, with a copy of each version. It is stored
 * outside the user's folders, and each change is kept for 14 days.
 */
export class ChangeLog {
  private readonly byId = new Map<string, Change>()
  private readonly byPath = new Map<string, Change[]>()
  /** Moves by the former path. */
  private readonly moves = new Map<string, Set<Change>>()
  /** Stored in a file of their own, because earlier versions of the program can't read other lines in the log. */
  private undoneChanges: UndoneChange[] = []
  private readonly writes = new KeyedQueue()
  private opened: Promise<void> | undefined
  private lastTime = 0

  constructor(readonly place: string) {}

  open(): Promise<void> {
    this.opened ??= this.read().catch((error: unknown) => {
      this.opened = undefined
      throw error
    })
    return this.opened
  }

  /** Returns the changes of a path, oldest first. */
  of(path: string): readonly Change[] {
    return this.byPath.get(path) ?? []
  }

  /**
   * Returns all later changes of a change's path, including moves away from it, oldest first. The time is negative if an
   * undone change is made again.
   */
  after({ path, time }: Change): Change[] {
    return [...this.of(path), ...(this.moves.get(path) ?? [])]
      .filter((change) => change.time > Math.abs(time))
      .toSorted((a, b) => a.time - b.time)
  }

  get(id: string): Change | undefined {
    return this.byId.get(id)
  }

  /** Returns all folders that contain changed files or folders, apart from some changes. */
  foldersInUse(without: ReadonlySet<string>): Set<string> {
    const folders = new Set<string>()
    for (const { id, path, movedFrom = path, isUndone } of this.byId.values())
      if (!without.has(id) && !isUndone)
        for (const folder of [path, movedFrom].flatMap((each) => foldersUpFrom(dirname(each))))
          folders.add(folder)
    return folders
  }

  ofCommand(command: string): Change[] {
    return [...this.byId.values()].filter((change) => change.command === command && !change.isUndone)
  }

  /** Returns the ids of all changes by these tasks, oldest first. */
  idsOf(taskIds: readonly string[]): string[] {
    const changes = [...this.byId.values()].filter(({ taskId }) => taskIds.includes(taskId))
    return changes.toSorted((a, b) => a.time - b.time).map(({ id }) => id)
  }

  newId(): string {
    return `${Date.now()}-${randomBytes(4).toString('hex')}`
  }

  /**
   * Returns the current time, or a later one if the clock was set back, so that the newest change has the latest
   * time.
   */
  newTime(): number {
    return (this.lastTime = Math.max(Date.now(), this.lastTime + 1))
  }

  async add(changes: readonly Change[]): Promise<void> {
    if (changes.length === 0) return
    for (const change of changes) this.addToIndex(change)
    await this.write(
      'log',
      changes.map((change) => ({ change })),
    )
  }

  /** Replaces the records of changes by others with the same ids. */
  async replace(changes: readonly Change[]): Promise<void> {
    this.removeFromIndex(changes.map(({ id }) => id))
    await this.add(changes)
  }

  async end(change: Change, after: Version | null): Promise<void> {
    Object.assign(change, { after, ended: Date.now() })
    await this.write('log', [{ after: [change.id, after] }])
  }

  async drop(changes: readonly Change[]): Promise<void> {
    if (changes.length === 0) return
    const gone = changes.map(({ id }) => id)
    this.removeFromIndex(gone)
    await this.write('log', [{ gone }])
  }

  /** Remembers which changes of tasks the user has undone, so that the model can be told. */
  async addUndone(changes: readonly Change[]): Promise<void> {
    const time = Date.now()
    const undone = changes.flatMap((change) => {
      const { path, taskId } = change
      return taskId ? [{ path, taskId, time, change }] : []
    })
    if (undone.length === 0) return
    this.undoneChanges.push(...undone)
    await this.write('undone', undone)
  }

  /** Returns undone changes, oldest first, with those that were undone along with them. */
  undoneOf(ids: readonly string[]): Change[] {
    const changes = this.undoneChanges.flatMap(({ change }) => change ?? [])
    const wanted = new Set(ids)
    const commands = new Set(changes.flatMap(({ id, command }) => (wanted.has(id) && command) || []))
    return changes
      .filter(({ id, isSide, command = '' }) => wanted.has(id) || (isSide && commands.has(command)))
      .toSorted((a, b) => a.time - b.time)
  }

  /** Adds changes again that had been undone. */
  async addAgain(changes: readonly Change[]): Promise<void> {
    if (changes.length === 0) return
    const back = changes.map(({ id }) => id)
    await this.replace(changes)
    this.removeUndone(back)
    await this.write('undone', [{ back }])
  }

  undoneSince(time: number): UndoneChange[] {
    return this.undoneChanges.filter((undone) => undone.time > time && !undone.change?.isSide)
  }

  /** Returns the names of all copies that an undo needs. */
  copies(): string[] {
    const undone = this.undoneChanges.flatMap(({ change }) => change ?? [])
    const copies = [...this.byId.values(), ...undone].flatMap(({ before, after }) => [
      before?.copy,
      after?.copy,
    ])
    return [...new Set(copies)].filter((copy) => copy !== undefined)
  }

  /** Returns the names of those copies that only restore a state in the middle of a task. */
  middleCopies(): string[] {
    const former = new Set<string | undefined>()
    for (const changes of this.byPath.values()) {
      const seen = new Set<string>()
      for (const { taskId, before } of changes) {
        if (!taskId || !seen.has(taskId)) former.add(before?.copy)
        seen.add(taskId)
      }
    }
    return this.copies().filter((copy) => !former.has(copy))
  }

  /** Returns the paths of the changes whose former content was in these copies. */
  pathsWith(copies: readonly string[]): string[] {
    const names = new Set<string | undefined>(copies)
    return [...this.byPath].flatMap(([path, changes]) =>
      changes.some(({ before }) => before?.copy && names.has(before.copy)) ? path : [],
    )
  }

  copyPath(name: string): string {
    return join(copiesIn(this.place), name)
  }

  /** Returns the content of a copy; undefined if it was deleted or is damaged. */
  async readCopy({ copy, size }: Version): Promise<Buffer | undefined> {
    const bytes = copy === undefined ? undefined : await readFile(this.copyPath(copy)).catch(ignoreMissing)
    const isWhole = isHash(copy)
      ? bytes && copyHash().update(bytes).digest('hex') === copy
      : size === bytes?.length
    return isWhole ? bytes : undefined
  }

  /** Whether a copy exists and still has the content that it was made with. */
  async isWhole({ copy, size }: Version): Promise<boolean> {
    const found = copy === undefined ? undefined : await stat(this.copyPath(copy)).catch(ignoreMissing)
    if (found?.isDirectory()) return true
    if (!found || (size ?? found.size) !== found.size) return false
    return !isHash(copy) || (await hashOf(this.copyPath(copy!))) === copy
  }

  /** Whether a copy is certainly complete, also after a power failure. Doesn't read it. */
  async isFlushed({ copy, size }: Version): Promise<boolean> {
    const found = copy === undefined ? undefined : await stat(this.copyPath(copy)).catch(ignoreMissing)
    if (!isHash(copy)) return found !== undefined
    return found !== undefined && found.size === size && isFlushed(found)
  }

  /** Copies a file into the store, which snapshots use too, and returns the copy's name. */
  async copy(file: string): Promise<string> {
    const fresh = this.copyPath(`new-${this.newId()}`)
    try {
      await copyFile(file, fresh, constants.COPYFILE_FICLONE)
      await chmod(fresh, 0o600) // the file may contain keys
      const name = await hashOf(fresh)
      if (await this.isFlushed({ copy: name, size: (await stat(fresh)).size })) await rm(fresh)
      else await rename(fresh, this.copyPath(name))
      return name
    } catch (error) {
      await rm(fresh, { force: true })
      throw error
    }
  }

  /** Writes the log and these copies to the disk, so that they survive a power failure. */
  async flush(...copies: string[]): Promise<void> {
    const paths = copies.map((name) => this.copyPath(name))
    await flushCopies(paths, [join(this.place, 'log'), ...(paths.length > 0 ? [copiesIn(this.place)] : [])])
  }

  /** Stores a text in the same way as `copy` stores a file. */
  async keepBytes(bytes: Buffer): Promise<string> {
    const fresh = this.copyPath(`new-${this.newId()}`)
    await writeFile(fresh, bytes, { mode: 0o600 })
    return this.copy(fresh).finally(() => rm(fresh, { force: true }))
  }

  /** Keeps a file that is about to be deleted: by a hard link if possible, else by a copy. */
  async keepDeleted(file: string): Promise<string> {
    const name = this.newId()
    const isLinked = await link(file, this.copyPath(name)).then(
      () => true,
      () => false, // the file is on another disk
    )
    return isLinked ? name : this.copy(file)
  }

  async dropOld(now = Date.now()): Promise<void> {
    const isOld = ({ time, adopted = time }: Change) => adopted < now - undoLimitMs
    this.removeFromIndex([...this.byId.values()].filter(isOld).map(({ id }) => id))
    this.undoneChanges = this.undoneChanges.filter(({ time }) => time >= now - undoLimitMs)
    await this.rewrite(
      'log',
      [...this.byId.values()].map((change): Line => ({ change })),
    )
    await this.rewrite('undone', this.undoneChanges)
  }

  /** The folder for files that an undo has replaced or removed. */
  replacedFolder(): string {
    return join(this.place, 'replaced')
  }

  async keepReplaced(file: string): Promise<void> {
    const folder = join(this.replacedFolder(), this.newId())
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await copyFile(file, join(folder, basename(file)))
  }

  private async read(): Promise<void> {
    await mkdir(copiesIn(this.place), { recursive: true, mode: 0o700 })
    for (const line of await this.linesOf('log')) this.apply(line as Line)
    for (const line of (await this.linesOf('undone')) as UndoneLine[])
      if ('back' in line) this.removeUndone(line.back)
      else this.undoneChanges.push(line)
  }

  private removeUndone(ids: readonly string[]): void {
    this.undoneChanges = this.undoneChanges.filter(({ change }) => !change || !ids.includes(change.id))
  }

  private async linesOf(file: File): Promise<object[]> {
    const text = (await readFile(join(this.place, file), 'utf8').catch(ignoreMissing)) ?? ''
    return text.split('\n').flatMap((line) => parseLine(line) ?? [])
  }

  private apply(line: Line): void {
    if ('change' in line) {
      this.removeFromIndex([line.change.id])
      this.addToIndex(line.change)
    } else if ('gone' in line) this.removeFromIndex(line.gone)
    else {
      const change = this.byId.get(line.after[0])
      if (change) change.after = line.after[1]
    }
  }

  private addToIndex(change: Change): void {
    if (this.byId.has(change.id)) return
    this.lastTime = Math.max(this.lastTime, change.time)
    this.byId.set(change.id, change)
    if (change.movedFrom !== undefined)
      this.moves.set(change.movedFrom, (this.moves.get(change.movedFrom) ?? new Set()).add(change))
    const changes = this.byPath.get(change.path)
    if (!changes) this.byPath.set(change.path, [change])
    else changes.splice(changes.findLastIndex(({ time }) => time <= change.time) + 1, 0, change)
  }

  private removeFromIndex(ids: readonly string[]): void {
    const paths = new Set<string>()
    for (const id of ids) {
      const change = this.byId.get(id)
      if (!change) continue
      paths.add(change.path)
      this.moves.get(change.movedFrom ?? '')?.delete(change)
      this.byId.delete(id)
    }
    for (const path of paths) {
      const left = this.of(path).filter(({ id }) => this.byId.has(id))
      if (left.length > 0) this.byPath.set(path, left)
      else this.byPath.delete(path)
    }
  }

  private write(file: File, lines: (Line | UndoneLine)[]): Promise<void> {
    const text = inLines(lines)
    // Begin with a line break, since a crash or a full disk may have left an incomplete line.
    return this.writes.run(file, () => appendFile(join(this.place, file), `\n${text}`, { mode: 0o600 }))
  }

  private rewrite(file: File, lines: (Line | UndoneChange)[]): Promise<void> {
    return this.writes.run(file, async () => {
      const fresh = join(this.place, `${file}.new`)
      await writeFile(fresh, inLines(lines), { mode: 0o600 })
      await flushFiles([fresh]) // before it replaces the old file
      await rename(fresh, join(this.place, file))
    })
  }
}

type File = 'log' | 'undone'
/** `back` has the ids of changes that were made again. */
type UndoneLine = UndoneChange | { back: string[] }

const inLines = (lines: object[]): string => lines.map((line) => `${JSON.stringify(line)}\n`).join('')

/** A file that was kept when it was deleted has another name, because it was not read. */
const isHash = (copy = '') => /^[\da-f]{64}$/.test(copy)

async function hashOf(path: string): Promise<string> {
  const hash = copyHash()
  for await (const piece of createReadStream(path)) hash.update(piece as Buffer)
  return hash.digest('hex')
}

function parseLine(text: string): object | undefined {
  try {
    const line: unknown = text && JSON.parse(text)
    return isRecord(line) ? line : undefined
  } catch {
    return undefined // cut off by a crash
  }
}
