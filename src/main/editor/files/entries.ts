import type { Dirent, Stats } from 'node:fs'
import { access, cp, lstat, readdir, rm, rmdir, unlink } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { FileTypeCode } from '../../../shared/hostApi/fsBridge'
import { ignoreMissing } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { renamePatiently } from '../../base/files/renamePatiently'
import { writeWhole } from '../../base/files/writeWhole'
import { mayDelete } from '../../workspace/folders/pathRules'

// The editor's operations on single entries. Links are not followed.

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
  await access(dirname(file)) // a deleted folder must not be created again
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
  // On a case-insensitive disk, the entry itself is found under its new name.
  const isItself =
    there?.ino === entry.ino &&
    there.dev === entry.dev &&
    basename(from).toLowerCase() === basename(to).toLowerCase()
  if (there && !isItself) throw alreadyExists(to)
  await renamePatiently(from, to)
}

/** Copies a file or folder. Relative links in a folder are kept, so that they point into the copy. */
export async function copyEntry(from: string, to: string, isNew = false): Promise<void> {
  if (isNew && (await lstat(to).catch(ignoreMissing))) throw alreadyExists(to)
  await cp(from, to, { recursive: true, verbatimSymlinks: true, force: !isNew, errorOnExist: isNew })
}

const alreadyExists = (path: string) => new Error(`已存在同名文件：${basename(path)}`)
