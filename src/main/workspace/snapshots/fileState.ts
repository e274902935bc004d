import type { Stats } from 'node:fs'
import type { FileEntry } from './snapshotLog'

export function entryOf({ size, mode, ino, mtimeMs, ctimeMs, birthtimeMs }: Stats): FileEntry {
  const times = { modified: mtimeMs, changed: ctimeMs, born: birthtimeMs }
  return { size, mode: mode & 0o7777, inode: ino, ...times }
}

/** Whether a file is unchanged. `ctime` changes with every change, even of permissions. */
export function isUnchanged(entry: FileEntry, { size, ino, mtimeMs, ctimeMs }: Stats): boolean {
  return entry.changed === ctimeMs && entry.modified === mtimeMs && entry.size === size && entry.inode === ino
}

/** Returns a key that a file keeps when it is moved, and that changes when it is written. */
export function identityOf({ size, inode, modified, born }: FileEntry): string {
  return [inode, born, size, modified].join(' ')
}

/**
 * Marks a file that has just changed: file times advance in steps of up to two seconds, which can hide another
 * change.
 */
export function markIfFresh(entry: FileEntry): FileEntry {
  const tick = entry.changed % 1000 === 0 ? 2000 : 50
  const isFresh = Date.now() - entry.changed < tick
  return isFresh ? { ...entry, isFresh } : entry
}
