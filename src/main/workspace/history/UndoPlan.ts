import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat, readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { mergeTexts } from '../../../shared/text/diff/mergeTexts'
import { inParallel } from '../../../shared/inParallel'
import { failure } from '../../../shared/result'
import { ignoreMissing } from '../../base/files/fileEntry'
import { decodeText, encodeText, textOf } from '../files/textFormat'
import { usualLimits } from '../snapshots/limits'
import type { Change, ChangeLog, Version } from './ChangeLog'
import { readAsOwner } from './ownerAccess'

/** A change that an undo has not reverted. */
export interface LeftChange {
  id: string
  error: string
  /** Others have changed the same lines since, and the user must confirm that those changes may be lost. */
  changedSince?: true
}

/**
 * The planned content of a path: the file that is now at another path, a stored version, a text, or null for no file.
 * `from` is where the file is now that gets the version or text.
 */
export type Planned = { at: string } | (Written & { from?: string }) | null
export type Written = { version: Version } | { text: Buffer }

/** Decides what each path will contain after an undo, without changing any file. */
export class UndoPlan {
  readonly contents = new Map<string, Planned>()
  /** The changes that are reverted at each path. */
  readonly changes = new Map<string, Change[]>()
  readonly left: LeftChange[] = []
  private readonly planned = new Set<string>()
  /** The state of each path when the undo was planned, by which later writes of others are noticed. */
  private readonly seen = new Map<string, string>()

  constructor(
    private readonly log: ChangeLog,
    readonly mayReplace: boolean,
    /** Changes that can't be reverted, because there is no whole copy of the former content. */
    private readonly withoutCopy: ReadonlySet<Change>,
  ) {}

  /** Plans to revert changes that belong together. */
  async add(changes: readonly Change[]): Promise<void> {
    const results = new Map<string, Planned>()
    const moves = new Map<Change, Planned>()
    // New files first, because their removal can make room for deleted ones.
    for (const change of changes.toSorted((a, b) => Number(Boolean(a.before)) - Number(Boolean(b.before))))
      try {
        await this.planWithout(change, results, moves)
      } catch (error) {
        this.skip(change, failure(error).error)
      }
    await this.skipBlockedMoves(results, moves)
    for (const [path, content] of results) this.contents.set(path, content)
    for (const [{ movedFrom = '' }, content] of moves) this.contents.set(movedFrom, content)
    for (const change of changes)
      if (results.has(change.path) || isNewFolder(change)) {
        this.planned.add(change.id)
        for (const path of [change.path, change.movedFrom ?? change.path])
          this.changes.set(path, [...new Set([...(this.changes.get(path) ?? []), change])])
      }
  }

  /** Returns the planned changes for which there is no whole copy of the former content. */
  async findWithoutCopy(): Promise<Change[]> {
    const found: Change[] = []
    await inParallel(this.contents.values(), 8, async (content) => {
      if (!content || !('version' in content)) return
      const { version } = content
      const isMade = version.link !== undefined || (version.isFolder && version.copy === undefined)
      if (isMade || (await this.log.isWhole(version))) return
      const all = [...this.changes.values()].flat()
      found.push(...all.filter(({ before }) => before === version))
    })
    return found
  }

  private async planWithout(
    change: Change,
    results: Map<string, Planned>,
    moves: Map<Change, Planned>,
  ): Promise<void> {
    if (isNewFolder(change)) return // it is removed once it is empty
    if (this.withoutCopy.has(change)) return this.skip(change, '没有这个文件以前的完整副本，文件保持现状')
    if (this.isReplaced(change)) return this.skip(change, '之后的任务移动或替换了这个文件，要先撤销那个任务')
    const aside = this.contents.has(change.path) ? undefined : await findAside(change)
    const here = aside ?? (await this.contentAt(change.path, results))
    if (change.movedFrom !== undefined) {
      // An earlier, interrupted undo may have moved the file back already.
      const isBack =
        !here && (await this.isVersion(await this.contentAt(change.movedFrom), change.after ?? null))
      if (here || isBack) moves.set(change, here ?? { at: change.movedFrom })
      if (here || isBack) results.set(change.path, change.before && { version: change.before })
      else this.skip(change, '文件已经不在移动后的位置')
      return
    }
    let restored = await this.contentWithout(change, here)
    if (restored === undefined && this.mayReplace) restored = change.before && { version: change.before }
    if (restored === undefined) return this.skipConflict(change)
    const from = here && ('at' in here ? here.at : here.from)
    results.set(change.path, from && restored && !('at' in restored) ? { ...restored, from } : restored)
  }

  /** Whether a later change, which isn't undone, has moved the file or put another one in its place. */
  private isReplaced(change: Change): boolean {
    const laterAt = (path: string) =>
      this.log
        .after({ ...change, path })
        .filter(({ id, isSide, isUndone }) => !isSide && !isUndone && !this.planned.has(id))
    if (change.movedFrom === undefined)
      return laterAt(change.path).some(({ movedFrom }) => movedFrom !== undefined)
    const isOther = ({ movedFrom, before, after }: Change) =>
      movedFrom !== undefined || !before || after === null
    return laterAt(change.path).some(isOther) || laterAt(change.movedFrom).length > 0
  }

  /** Throws if others have changed the file since the undo was planned. */
  requireUnchanged(path: string, found: Stats): void {
    if (!this.mayReplace && stateOf(found) !== this.seen.get(path)) throw new ChangedSince()
  }

  private async contentAt(path: string, results?: ReadonlyMap<string, Planned>): Promise<Planned> {
    const planned = this.contents.get(path)
    if (planned !== undefined)
      return planned && 'version' in planned && planned.version.isFolder ? null : planned
    const found = await lstat(path).catch(ignoreMissing)
    if (found && !found.isDirectory()) {
      // The file may be a later one whose name differs only in case, and which this undo removes first.
      const other = await nameOnDisk(path)
      if (other !== path && (results?.has(other) ? results : this.contents).get(other) === null) return null
    }
    if (!this.seen.has(path)) this.seen.set(path, stateOf(found))
    return found && !found.isDirectory() ? { at: path } : null
  }

  /** Returns the content of a path without this change; undefined if others have changed the same lines. */
  async contentWithout({ before, after = null }: Change, here: Planned): Promise<Planned | undefined> {
    const isFree = before?.isFolder && !here
    if (isFree || (await this.isVersion(here, after))) return before && { version: before }
    if (await this.isVersion(here, before)) return here // the former content was restored already
    const now = await this.bytesOf(here)
    // Reading and decoding more of a large binary file would take seconds.
    if (!now || textOf(now.subarray(0, 8000)).includes('\0')) return undefined
    const [old, changed] = [await this.storedBytes(before), await this.storedBytes(after)]
    const text = revertText(now, old, changed, this.mayReplace)
    return text && { text }
  }

  private async isVersion(here: Planned, version: Version | null): Promise<boolean> {
    if (!here || !version) return !here && !version
    if ('version' in here) {
      const { copy, link, size } = here.version
      if (link !== undefined || version.link !== undefined) return link === version.link
      if (copy !== undefined && copy === version.copy) return true
      if (size !== undefined && version.size !== undefined && size !== version.size) return false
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

  /** Returns undefined for a link, and for a file that is too large to be compared or merged. */
  private async bytesOf(here: Planned): Promise<Buffer | undefined> {
    if (!here) return undefined
    if ('text' in here) return here.text
    if ('version' in here) return this.storedBytes(here.version)
    const found = await lstat(here.at)
    return found.isFile() && found.size <= usualLimits.fileBytes ? readAsOwner(here.at) : undefined
  }

  private async storedBytes(version: Version | null): Promise<Buffer | undefined> {
    if (version?.copy === undefined || (version.size ?? 0) > usualLimits.fileBytes) return undefined
    return this.log.readCopy(version)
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

  private skip({ id }: Change, error: string): void {
    this.left.push({ id, error })
  }

  private skipConflict({ id }: Change): void {
    this.left.push({ id, error: new ChangedSince().message, changedSince: true })
  }

  /** Leaves the changes of a path as they are, because of an error. */
  fail(path: string, error: unknown): void {
    for (const change of this.changes.get(path) ?? [])
      if (this.left.some(({ id }) => id === change.id)) continue
      else if (error instanceof ChangedSince) this.skipConflict(change)
      else this.skip(change, failure(error).error)
  }
}

class ChangedSince extends Error {
  override readonly message = '文件在这次修改之后又有改动'
}

function isNewFolder({ before, after }: Change): boolean {
  return !before && after?.isFolder === true
}

/** Returns a text that changes with the file; empty if there is no file. */
export function stateOf(found: Stats | undefined): string {
  return found && !found.isDirectory() ? `${found.ino} ${found.size} ${found.mtimeMs}` : ''
}

/** Returns the path by which a case-insensitive disk lists a file. */
async function nameOnDisk(path: string): Promise<string> {
  if (process.platform === 'linux') return path
  const found = await realpath(path).catch(() => path)
  return found.toLowerCase() === path.toLowerCase() ? found : path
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

/**
 * Returns a text without the change from `before` to `after`; undefined if it conflicts with others and `mayReplace`
 * is false.
 */
function revertText(
  content: Buffer,
  before: Buffer | undefined,
  after: Buffer | undefined,
  mayReplace: boolean,
): Buffer | undefined {
  if (!before || !after) return undefined
  const { text, format } = decodeText(content)
  if (!format || text.includes('\0')) return undefined
  const merged = mergeTexts(textOf(after), text, textOf(before), mayReplace)
  return merged === undefined ? undefined : encodeText(merged, format)
}
