import type { Stats } from 'node:fs'
import type { FileEntry } from './snapshotLog'

export function entryOf({ size, mode, ino, mtimeMs, ctimeMs, birthtimeMs }: Stats): FileEntry {
  const times = { modified: mtimeMs, changed: ctimeMs, born: birthtimeMs }
  return { size, mode: mode & 0o7777, inode: ino, ...times }
}

/** The change time moves with each change, of rights too. */
export function isUnchanged(entry: FileEntry, { size, ino, mtimeMs, ctimeMs }: Stats): boolean {
  return entry.changed === ctimeMs && entry.modified === mtimeMs && entry.size === size && entry.inode === ino
}

/** The same for a file wherever it lies, and another one for a file that was written since. */
export function identityOf({ size, inode, modified, born }: FileEntry): string {
  return [inode, born, size, modified].join(' ')
}

/** The clock of file times ticks slowly, on some disks once in two seconds: changes within a tick look alike. */
export function noteIfFresh(entry: FileEntry): FileEntry {
  const tick = entry.changed % 1000 === 0 ? 2000 : 50
  const isFresh = Date.now() - entry.changed < tick
  return isFresh ? { ...entry, isFresh } : entry
}
