import type { Stats } from 'node:fs'
import { cp, lstat, rename } from 'node:fs/promises'
import { basename } from 'node:path'
import { FileTypeCode } from '../../../shared/hostApi/fsBridge'
import { ignoreAbsent } from '../../base/files/fileEntry'

// What the editor does with single entries. A link is an entry of its own.

export async function statEntry(path: string) {
  const entry = await lstat(path)
  return { type: typeOf(entry), size: entry.size }
}

function typeOf(entry: Stats): FileTypeCode {
  if (entry.isSymbolicLink()) return FileTypeCode.symbolicLink
  if (entry.isDirectory()) return FileTypeCode.directory
  return entry.isFile() ? FileTypeCode.file : FileTypeCode.unknown
}

export async function renameEntry(from: string, to: string): Promise<void> {
  const [entry, there] = await Promise.all([lstat(from), lstat(to).catch(ignoreAbsent)])
  // Where case doesn't matter, an entry is found under its new name before it has it.
  const isItself =
    there?.ino === entry.ino &&
    there.dev === entry.dev &&
    basename(from).toLowerCase() === basename(to).toLowerCase()
  if (there && !isItself) throw namesake(to)
  await rename(from, to)
}

/** Links keep what they say, so that those inside a folder lead to its copy. */
export async function copyEntry(from: string, to: string, isNew = false): Promise<void> {
  if (isNew && (await lstat(to).catch(ignoreAbsent))) throw namesake(to)
  await cp(from, to, { recursive: true, verbatimSymlinks: true, force: !isNew, errorOnExist: isNew })
}

const namesake = (path: string) => new Error(`已存在同名文件：${basename(path)}`)
