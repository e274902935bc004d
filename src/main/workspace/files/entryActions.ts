import { constants } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, rm, stat, unlink, writeFile } from 'node:fs/promises'
import { basename, join, parse } from 'node:path'
import { absolutePath, mayDelete } from '../folders/pathRules'

export async function createEmptyFile(path: string): Promise<void> {
  await writeFile(path, '', { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'EEXIST' ? new Error(`已存在同名文件：${basename(path)}`) : error
  })
}

/** Answers whether the folder is new. */
export async function createFolder(path: string): Promise<boolean> {
  return (await mkdir(path, { recursive: true })) !== undefined
}

/**
 * Copies a file into a folder under its own name and answers its new path. A file of that name is replaced, or with
 * `keepsBoth` the copy gets a number.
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
  const taken = new Set((await readdir(dir)).map(folded))
  for (let number = 1; ; number++) {
    const path = number === 1 ? target : join(dir, `${name} (${number})${ext}`)
    if (taken.has(folded(basename(path)))) {
      if (await isCopy(source, path)) return path // it was copied before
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

/** Many systems take names that differ only in this for the same. */
const folded = (name: string): string => name.normalize().toLowerCase()

/**
 * `moved` is false when the file was there already, or its source could not be removed. With `keepsBoth` the name is a
 * free one; the source goes only once another file holds all that it does.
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
  const isWhole = await isCopy(source, path) // whoever writes to the source may have gone on
  const moved =
    isWhole &&
    (await unlink(source).then(
      () => true,
      () => false,
    ))
  return { path, moved }
}

/** Whether both hold the same. What can't be read is no copy. */
export async function isCopy(source: string, path: string): Promise<boolean> {
  try {
    const [{ size }, copy] = await Promise.all([stat(source), stat(path)])
    if (size !== copy.size) return false
    const [from, to] = await Promise.all([readFile(source), readFile(path)])
    return from.equals(to)
  } catch {
    return false
  }
}

export async function deleteEntry(path: string, recursive: boolean): Promise<void> {
  const target = absolutePath(path)
  if (!mayDelete(target)) throw new Error(`不能删除这个文件夹：${target}`)
  if (recursive) await rm(target, { recursive: true, force: true })
  else await unlink(target)
}

async function targetOf(source: string, folder: string): Promise<string> {
  if (!(await stat(source)).isFile()) throw new Error(`只能复制或移动单个文件：${source}`)
  return join(absolutePath(folder), basename(source))
}

async function isSameFile(source: string, target: string): Promise<boolean> {
  const exactly = { bigint: true } as const // rounded, two files' numbers may be the same
  const [from, to] = await Promise.all([stat(source, exactly), stat(target, exactly).catch(() => undefined)])
  return to !== undefined && from.ino === to.ino && from.dev === to.dev
}
