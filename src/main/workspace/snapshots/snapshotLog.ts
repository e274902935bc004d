import { closeSync, fstatSync, ftruncateSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs'
import { isRecord } from '../../../shared/record'

/** What lay at a path. */
export type Entry = FileEntry | LinkEntry | FolderEntry | ClosedFolder

export interface FileEntry {
  size: number
  mode: number
  /** By these a change is found. Times in milliseconds. */
  inode: number
  modified: number
  changed: number
  /** When it was made; a moved file keeps it, and a new one that got its number doesn't. */
  born?: number
  /** The name of its copy; none of a file that is too large or that couldn't be copied. */
  copy?: string
  /** It went on changing while it was copied. */
  isUncertain?: true
  /** Changed so shortly before the copy that its times may not tell of the next change. */
  isFresh?: true
}

export interface LinkEntry {
  link: string
}

export interface FolderEntry {
  /** Its access rights. */
  folder: number
}

/** A folder whose content isn't known. */
export interface ClosedFolder {
  closed: true
}

export interface Mark {
  /** Its time in milliseconds, which is its number too: no two are the same. */
  snapshot: number
  /** Only these paths were looked at; all when absent. */
  only?: string[]
}

/** A path is what the entry says from here on; null when nothing lies there. */
export type LogLine = Mark | [path: string, entry: Entry | null]

/**
 * The lines of a log, as far as they are whole: a program that was killed may leave half a line, and
 * that is cut off.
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

/** All lines or, when the disk is full, none. */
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
  } finally {
    closeSync(fresh)
  }
  renameSync(`${file}.new`, file)
}

function writeAll(file: number, lines: readonly LogLine[]): void {
  const bytes = Buffer.from(lines.map((line) => `${JSON.stringify(line)}\n`).join(''), 'latin1')
  for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at)
}
