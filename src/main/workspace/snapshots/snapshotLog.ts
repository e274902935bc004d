import {
  closeSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  renameSync,
  writeSync,
} from 'node:fs'
import { isRecord } from '../../../shared/record'

/** The state of a path. */
export type Entry = FileEntry | LinkEntry | FolderEntry | ClosedFolder

export interface FileEntry {
  size: number
  mode: number
  /** Used to detect changes. Times in milliseconds. */
  inode: number
  modified: number
  changed: number
  /** The creation time. It distinguishes a moved file from a new file that has reused its inode number. */
  born?: number
  /** The name of the copy; undefined if the file is too large or couldn't be copied. */
  copy?: string
  /** Whether the file changed while it was copied. */
  isUncertain?: true
  /** Whether the file changed so shortly before it was copied that its times may not reveal the next change. */
  isFresh?: true
}

export interface LinkEntry {
  link: string
}

interface FolderEntry {
  /** The access permissions. */
  folder: number
}

/** A folder whose content is not recorded. */
interface ClosedFolder {
  closed: true
}

export interface Mark {
  /** The time in milliseconds, which is also the unique number of the snapshot. */
  snapshot: number
  /** If set, only these paths were recorded. */
  only?: string[]
}

/** A snapshot, or the new state of a path, which is null if nothing exists there. */
export type LogLine = Mark | [path: string, entry: Entry | null]

/**
 * Reads the complete lines of a log. If a killed program has left an incomplete line at the end, it is removed from
 * the file.
 */
export function readLog(file: string): LogLine[] {
  const log = openSync(file, 'a+', 0o600)
  try {
    const text = readFileSync(log, 'latin1')
    const lines: LogLine[] = []
    let end = 0
    for (let next = text.indexOf('\n'); next >= 0; next = text.indexOf('\n', end)) {
      const line = readLine(text.slice(end, next))
      if (!line) break
      lines.push(line)
      end = next + 1
    }
    if (end < text.length) ftruncateSync(log, end)
    return lines
  } finally {
    closeSync(log)
  }
}

function readLine(text: string): LogLine | undefined {
  try {
    const line: unknown = JSON.parse(text)
    if (Array.isArray(line)) return typeof line[0] === 'string' ? (line as LogLine) : undefined
    return isRecord(line) && typeof line.snapshot === 'number' ? (line as unknown as LogLine) : undefined
  } catch {
    return undefined
  }
}

/** Appends all lines or, if the disk is full, none. */
export function appendToLog(file: string, lines: readonly LogLine[]): void {
  const log = openSync(file, 'a', 0o600)
  const { size } = fstatSync(log)
  try {
    writeAll(log, lines)
  } catch (error) {
    ftruncateSync(log, size)
    throw error
  } finally {
    closeSync(log)
  }
}

export function replaceLog(file: string, lines: readonly LogLine[]): void {
  const fresh = openSync(`${file}.new`, 'w', 0o600)
  try {
    writeAll(fresh, lines)
    fsyncSync(fresh) // before it replaces the old log
  } finally {
    closeSync(fresh)
  }
  renameSync(`${file}.new`, file)
}

function writeAll(file: number, lines: readonly LogLine[]): void {
  const bytes = Buffer.from(lines.map((line) => `${JSON.stringify(line)}\n`).join(''), 'latin1')
  for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at)
}
