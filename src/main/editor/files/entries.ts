import type { Dirent, Stats } from 'node:fs'
import { access, cp, lstat, readdir, rename, rm, rmdir, unlink } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { FileTypeCode } from '../../../shared/hostApi/fsBridge'
import { ignoreMissing } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { writeWhole } from '../../base/files/writeWhole'
import { mayDelete } from '../../workspace/folders/pathRules'

// What the editor does with single entries. A link is an entry of its own.

export async function statEntry(path: string) {
  const entry = await lstat(path)
  return { type: typeOf(entry), size: entry.size, ctime: entry.ctimeMs, mtime: entry.mtimeMs }
}

export async function listEntries(folder: string): Promise<[name: string, type: FileTypeCode][]> {
  const entries = await readdir(folder, { withFileTypes: true })
  return entries.map((entry) => [entry.name, typeOf(entry)])
}

function typeOf(entry: Stats | Dirent): FileTypeCode {
  if (entry.isSymbolicLink()) return FileTypeCode.symbolicLink
  if (entry.isDirectory()) return FileTypeCode.directory
  return entry.isFile() ? FileTypeCode.file : FileTypeCode.unknown
}

export async function writeBytes(path: string, bytes: Uint8Array): Promise<void> {
  const file = realPathOf(path)
  await access(dirname(file)) // a folder that has gone stays gone
  await writeWhole(file, Buffer.from(bytes))
}

export async function removeEntry(path: string, recursive: boolean): Promise<void> {
  if (!mayDelete(path)) throw new Error(`不能删除这个文件夹：${path}`)
  const entry = await lstat(path)
  if (!entry.isDirectory()) await unlink(path)
  else if (recursive) await rm(path, { recursive: true })
  else await rmdir(path)
}

export async function renameEntry(from: string, to: string): Promise<void> {
  const [entry, there] = await Promise.all([lstat(from), lstat(to).catch(ignoreMissing)])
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
  if (isNew && (await lstat(to).catch(ignoreMissing))) throw namesake(to)
  await cp(from, to, { recursive: true, verbatimSymlinks: true, force: !isNew, errorOnExist: isNew })
}

const namesake = (path: string) => new Error(`已存在同名文件：${basename(path)}`)
