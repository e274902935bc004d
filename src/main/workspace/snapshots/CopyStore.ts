import { createHash } from 'node:crypto'
import {
  closeSync,
  constants,
  copyFileSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeSync,
  type Stats,
} from 'node:fs'
import { chmod, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { flushFiles } from '../../base/files/flushFiles'
import { inParallel } from '../../../shared/inParallel'
import type { FilePath } from './bytePaths'
import { entryOf, isUnchanged, markIfFresh } from './fileState'
import type { FileEntry } from './snapshotLog'

const mostTries = 3
/** Doesn't follow a link that has just replaced the file, and doesn't block on a pipe. */
const openFlags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
const buffer = Buffer.allocUnsafe(1 << 20)

/** A copy is named after the hash of its content, so that the same content is stored once. */
export const copyHash = () => createHash('sha256')

export function copiesIn(store: string): string {
  return join(store, 'copies')
}

/**
 * Whether a copy is completely on the disk, which its missing write permission says. Any other copy may be incomplete
 * after a power failure.
 */
export function isFlushed({ mode }: Stats): boolean {
  return (mode & 0o200) === 0
}

/** Writes copies to the disk, together with other files, and marks them as flushed. */
export async function flushCopies(copies: readonly string[], others: readonly string[]): Promise<void> {
  const inodeOf = (path: string) => stat(path).then(({ ino }) => ino, returnNothing)
  const flushed = new Map<string, number>()
  await inParallel(copies, 16, async (path) => {
    const inode = await inodeOf(path)
    if (inode !== undefined) flushed.set(path, inode)
  })
  await flushFiles([...flushed.keys(), ...others])
  await inParallel(flushed, 16, async ([path, inode]) => {
    // Another copy of the same content may have replaced it meanwhile.
    if ((await inodeOf(path)) === inode) await chmod(path, 0o400).catch(returnNothing)
  })
}

const returnNothing = () => undefined

/** The copies of the user's files. They are clones if the file system supports that. All methods block. */
export class CopyStore {
  private readonly folder: string
  /** The sizes of all copies that are certainly complete. */
  private readonly sizes = new Map<string, number>()
  /** The size of all copies, as far as this store has made them or seen them in its last list. */
  bytes = 0
  private readonly unflushed = new Set<string>()
  /** Devices whose files can't be cloned into the store. */
  private readonly unclonable = new Set<number>()

  constructor(store: string) {
    this.folder = copiesIn(store)
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
    for (const { name, size, isWhole } of this.list()) if (isWhole) this.sizes.set(name, size)
  }

  /** Whether a complete copy exists, without reading the disk. */
  has(name: string, size: number): boolean {
    return this.sizes.get(name) === size
  }

  private pathOf(name: string): string {
    return join(this.folder, name)
  }

  /** Whether the copy exists with its whole length. */
  isWhole(name: string, size: number): boolean {
    return statSync(this.pathOf(name), { throwIfNoEntry: false })?.size === size
  }

  /** Writes all new copies to the disk, together with other files. */
  async flush(others: readonly string[]): Promise<void> {
    const copies = [...this.unflushed].map((name) => this.pathOf(name))
    await flushCopies(copies, [...others, this.folder])
    for (const name of this.unflushed) {
      const found = statSync(this.pathOf(name), { throwIfNoEntry: false })
      if (!found || isFlushed(found)) this.unflushed.delete(name)
    }
  }

  list(): { name: string; size: number; changed: number; isWhole: boolean }[] {
    const copies = readdirSync(this.folder).flatMap((name) => {
      const found = statSync(this.pathOf(name), { throwIfNoEntry: false })
      return found ? { name, size: found.size, changed: found.ctimeMs, isWhole: isFlushed(found) } : []
    })
    this.bytes = copies.reduce((sum, { size }) => sum + size, 0)
    return copies
  }

  freeBytes(): number {
    const { bavail, bsize } = statfsSync(this.folder)
    return bavail * bsize
  }

  /**
   * Copies a file and returns its state at that time. If the file has changed meanwhile, it is copied again, and
   * marked as uncertain after several tries. Returns undefined if the path is no longer a file.
   */
  keep(from: FilePath, found: Stats): FileEntry | undefined {
    const fresh = this.pathOf('new')
    try {
      let before = found
      for (let left = mostTries; ; left--) {
        const { after, bytes, name } = this.copyOnce(from, fresh, before)
        if (!after.isFile()) return undefined
        const isWhole = isUnchanged(entryOf(before), after)
        if (isWhole || left === 1) {
          const known = statSync(this.pathOf(name), { throwIfNoEntry: false })
          this.bytes += bytes - (known?.size ?? 0)
          if (!known || !isFlushed(known) || known.size !== bytes) {
            renameSync(fresh, this.pathOf(name))
            this.unflushed.add(name)
          }
          this.sizes.set(name, bytes)
          return isWhole
            ? { ...markIfFresh(entryOf(after)), copy: name }
            : { ...entryOf(after), size: bytes, copy: name, isUncertain: true }
        }
        before = after
      }
    } finally {
      rmSync(fresh, { force: true })
    }
  }

  remove(name: string): void {
    this.bytes -= statSync(this.pathOf(name), { throwIfNoEntry: false })?.size ?? 0
    rmSync(this.pathOf(name), { recursive: true, force: true })
    this.sizes.delete(name)
  }

  private copyOnce(from: FilePath, to: string, { size, dev }: Stats) {
    const source = openSync(from, openFlags)
    try {
      if (!this.unclonable.has(dev)) {
        if (isCloned(from, to)) return { after: fstatSync(source), ...hashOf(to) }
        this.unclonable.add(dev)
      }
      const copy = openSync(to, 'w', 0o600)
      try {
        // A file may grow faster than it is copied.
        const copied = readPieces(source, size, (piece) => {
          for (let at = 0; at < piece.length;) at += writeSync(copy, piece, at)
        })
        return { after: fstatSync(source), ...copied }
      } finally {
        closeSync(copy)
      }
    } finally {
      closeSync(source)
    }
  }
}

/** Reads and hashes a file in pieces. Stops after the first piece that exceeds `size`. */
function readPieces(file: number, size: number, take: (piece: Buffer) => void) {
  const hash = copyHash()
  let bytes = 0
  for (let length = -1; length !== 0 && bytes <= size; bytes += length) {
    length = readSync(file, buffer, 0, buffer.length, null)
    const piece = buffer.subarray(0, length)
    hash.update(piece)
    take(piece)
  }
  return { bytes, name: hash.digest('hex') }
}

function hashOf(path: string) {
  const file = openSync(path, 'r')
  try {
    return readPieces(file, Infinity, () => {})
  } finally {
    closeSync(file)
  }
}

function isCloned(from: FilePath, to: string): boolean {
  try {
    copyFileSync(from, to, constants.COPYFILE_FICLONE_FORCE)
    return true
  } catch {
    return false
  }
}
