import { constants, createReadStream } from 'node:fs'
import { copyFile, mkdir, readdir, rm, stat, unlink, writeFile } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { failure } from '../../../shared/result'
import { absolutePath, mayDelete } from '../folders/pathRules'

export async function createEmptyFile(path: string): Promise<void> {
  await writeFile(path, '', { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'EEXIST' ? new Error(`已存在同名文件：${basename(path)}`) : error
  })
}

/** Creates a folder with its parents, and returns whether it is new. */
export async function createFolder(path: string): Promise<boolean> {
  return (await mkdir(path, { recursive: true })) !== undefined
}

/**
 * Copies a file into a folder under its own name and returns the new path. An existing file of that name is
 * overwritten, or with `keepsBoth` the copy gets a number.
 */
export async function copyInto(source: string, folder: string, keepsBoth = false): Promise<string> {
  const target = await targetOf(source, folder)
  if (await isSameFile(source, target)) return target
  if (keepsBoth) return copyBeside(source, target)
  await copyFile(source, target)
  return target
}

async function copyBeside(source: string, target: string): Promise<string> {
  const { dir, name, ext } = parse(target)
  const taken = new Set((await readdir(dir)).map(foldCase))
  for (let number = 1; ; number++) {
    const path = number === 1 ? target : join(dir, `${name} (${number})${ext}`)
    if (taken.has(foldCase(basename(path)))) {
      if (await isCopy(source, path)) return path // an earlier copy
      continue
    }
    try {
      await copyFile(source, path, constants.COPYFILE_EXCL)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

/** Normalizes a name for comparison: many file systems ignore case and Unicode normalization. */
const foldCase = (name: string): string => name.normalize().toLowerCase()

/**
 * Moves a file into a folder. `moved` is false if the file was already there or its source couldn't be removed. With
 * `keepsBoth` the file gets a free name. The source is removed only once the copy has the same content.
 */
export async function moveInto(
  source: string,
  folder: string,
  keepsBoth = false,
): Promise<{ path: string; moved: boolean }> {
  const path = keepsBoth ? await copyInto(source, folder, true) : await targetOf(source, folder)
  if (await isSameFile(source, path)) return { path, moved: false }
  if (!keepsBoth)
    await copyFile(source, path, constants.COPYFILE_EXCL).catch((error: NodeJS.ErrnoException) => {
      throw error.code === 'EEXIST' ? new Error(`目标文件夹中已存在同名文件：${basename(path)}`) : error
    })
  const isWhole = await isCopy(source, path) // another program may have changed the source meanwhile
  const moved =
    isWhole &&
    (await unlink(source).then(
      () => true,
      () => false,
    ))
  return { path, moved }
}

/** Whether both files have the same content; false if one can't be read. */
export async function isCopy(source: string, path: string): Promise<boolean> {
  try {
    const [{ size }, copy] = await Promise.all([stat(source), stat(path)])
    return size === copy.size && (await haveSameContent(source, path))
  } catch {
    return false
  }
}

/** Compares two files of the same size in pieces, because they may be too large for the memory. */
async function haveSameContent(one: string, other: string): Promise<boolean> {
  const inPieces = { highWaterMark: 1 << 20 }
  const second = createReadStream(other, inPieces)
  try {
    const pieces = second[Symbol.asyncIterator]()
    for await (const piece of createReadStream(one, inPieces)) {
      const { value, done } = await pieces.next()
      if (done || !(piece as Buffer).equals(value as Buffer)) return false
    }
    return true
  } finally {
    second.destroy()
  }
}

export async function deleteEntry(path: string, recursive: boolean): Promise<void> {
  const target = absolutePath(path)
  if (!mayDelete(target)) throw new Error(`不能删除这个文件夹：${target}`)
  if (!recursive) return unlink(target)
  // A virus scanner may hold a file for a moment.
  await rm(target, { recursive: true, force: true, maxRetries: 5 }).catch((error: unknown) => {
    throw new Error(`没有全部删除，其中一部分可能已经删掉（${failure(error).error}）`, { cause: error })
  })
}

async function targetOf(source: string, folder: string): Promise<string> {
  if (!(await stat(source)).isFile()) throw new Error(`只能复制或移动单个文件：${source}`)
  return join(absolutePath(folder), basename(source))
}

async function isSameFile(source: string, target: string): Promise<boolean> {
  const exactly = { bigint: true } as const // as ordinary numbers, large inode numbers are rounded and could look equal
  const [from, to] = await Promise.all([stat(source, exactly), stat(target, exactly).catch(() => undefined)])
  return to !== undefined && from.ino === to.ino && from.dev === to.dev
}
