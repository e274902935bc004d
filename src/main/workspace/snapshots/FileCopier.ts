import {
  closeSync,
  constants,
  copyFileSync,
  fstatSync,
  openSync,
  readSync,
  writeSync,
  type Stats,
} from 'node:fs'
import type { FilePath } from './bytePaths'
import { entryOf, isUnchanged, noteIfFresh } from './fileState'
import type { FileEntry } from './snapshotLog'

const tries = 3
/** A link that has just taken the file's place is not followed, and a pipe doesn't block. */
const carefully = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
const buffers = [Buffer.allocUnsafe(1 << 20), Buffer.allocUnsafe(1 << 20)] as const

/** Copies files into one folder, as clones where the file system can. */
export class FileCopier {
  private canClone = true

  /**
   * Answers what the file was then, as the last look at it has `found`. One that changes meanwhile is copied
   * again, and marked when it never rests. Nothing when it is no file any more.
   */
  copy(from: FilePath, to: string, found: Stats): FileEntry | undefined {
    let before = found
    for (let left = tries; ; left--) {
      const { after, bytes } = this.copyOnce(from, to, before.size)
      if (!after.isFile()) return undefined
      if (isUnchanged(entryOf(before), after)) return noteIfFresh(entryOf(after))
      if (left === 1) return { ...entryOf(after), size: bytes, isUncertain: true }
      before = after
    }
  }

  /** Goes on past the size that is known by one piece at most: a file may grow faster than it is copied. */
  private copyOnce(from: FilePath, to: string, size: number): { after: Stats; bytes: number } {
    const source = openSync(from, carefully)
    try {
      if (this.canClone && isCloned(from, to)) {
        const after = fstatSync(source)
        return { after, bytes: after.size }
      }
      const copy = openSync(to, 'w', 0o600)
      let bytes = 0
      try {
        for (let read = -1; read !== 0 && bytes <= size; bytes += read) {
          read = readSync(source, buffers[0], 0, buffers[0].length, null)
          for (let at = 0; at < read;) at += writeSync(copy, buffers[0], at, read - at)
        }
      } finally {
        closeSync(copy)
      }
      this.canClone = false // or that would have worked too
      return { after: fstatSync(source), bytes }
    } finally {
      closeSync(source)
    }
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

export function hasSameContent(a: FilePath, b: FilePath): boolean {
  const files: number[] = []
  try {
    for (const path of [a, b]) files.push(openSync(path, carefully))
    for (;;) {
      const [read = 0, other] = buffers.map((buffer, at) =>
        readSync(files[at]!, buffer, 0, buffer.length, null),
      )
      if (read !== other || !buffers[0].subarray(0, read).equals(buffers[1].subarray(0, read))) return false
      if (read === 0) return true
    }
  } catch {
    return false // gone, or not readable: whoever copies it will see
  } finally {
    for (const file of files) closeSync(file)
  }
}
