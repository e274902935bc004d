import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import {
  access,
  constants,
  lstat,
  mkdir,
  open,
  readFile,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ignoreMissing } from './fileEntry'
import { inOpenedFolder } from './openChecked'
import { checkNewPath } from './windowsNames'
import { renamePatiently } from './renamePatiently'
import { recordUnfinishedWrite } from './unfinishedWrites'

/** Either all bytes or, for a file that may not fit into memory, pieces that can be read more than once. */
type Content = Buffer | AsyncIterable<Buffer>
/** Smaller files are copied at once, which is faster. */
const pieceBytes = 1 << 18

interface WriteOptions {
  mode?: number | undefined
  /** Writes the new file to the disk before it replaces the old one; for many files, see `sharedFlush`. */
  flush?: ((path: string) => Promise<void>) | undefined
}

/**
 * Replaces a whole file, or leaves it as it was if that fails. Only if the folder or an open file prevents this is
 * the file overwritten in place. The path must not be a link. Creates missing folders.
 */
export async function writeWhole(path: string, bytes: Content, options?: WriteOptions): Promise<void> {
  await writeAt(path, path, bytes, options)
}

/**
 * Does the same with a path that was checked and contains no links. Fails if another program has put a link there since
 * then, on Linux also while it writes.
 */
export async function writeWholeAt(path: string, bytes: Content): Promise<void> {
  const folder = dirname(path)
  if (!(await lstat(folder).catch(ignoreMissing))) await makeFolder(folder)
  await inOpenedFolder(path, (opened) => writeAt(path, join(opened, basename(path)), bytes))
}

/** Writes to `place`, which is another name of `path`. */
async function writeAt(
  path: string,
  place: string,
  bytes: Content,
  { mode, flush }: WriteOptions = {},
): Promise<void> {
  const before = await lstat(place).catch(ignoreMissing)
  if (before?.isSymbolicLink()) throw new Error(`链接指向的文件不存在：${path}`)
  if (before) await access(place, constants.W_OK)
  else {
    checkNewPath(path)
    await makeFolder(dirname(place))
  }
  const rightsWanted = mode ?? before?.mode
  const name = `.${randomBytes(6).toString('hex')}.tmp`
  const fresh = join(dirname(place), name)
  const forget = await recordUnfinishedWrite(join(dirname(path), name))
  try {
    const handle = await open(fresh, 'wx', rightsWanted === undefined ? undefined : 0o600)
    try {
      await writeFile(handle, bytes)
      if (before && isOthers(before)) await handle.chown(before.uid, before.gid)
      if (rightsWanted !== undefined) await handle.chmod(rightsWanted & 0o7777)
      if (!flush) await handle.sync()
    } finally {
      await handle.close()
    }
    await flush?.(fresh)
    await (before ? rename(fresh, place) : renamePatiently(fresh, place)) // an old file can also be overwritten
  } catch (error) {
    await rm(fresh, { force: true }).catch(() => {}) // throw the original error
    if (!before || !isRefusal(error)) throw Object.assign(error as Error, { path }) // the path that the caller knows
    await writeInPlace(place, bytes)
  } finally {
    await forget()
  }
}

/** Replaces a whole file by a copy of another one, which may be too large for the memory. */
export async function copyWhole(from: string, to: string, options?: WriteOptions): Promise<void> {
  const pieces = () => createReadStream(from, { highWaterMark: pieceBytes })[Symbol.asyncIterator]()
  const isSmall = (await stat(from)).size <= pieceBytes
  const content = isSmall ? await readFile(from) : { [Symbol.asyncIterator]: pieces }
  await writeWhole(to, content, options)
}

/** Creates a folder and its missing parents. */
export async function makeFolder(path: string): Promise<void> {
  checkNewPath(path)
  try {
    await mkdir(path, { recursive: true })
  } catch (error) {
    if (!['EEXIST', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    throw new Error(`无法创建目录 ${path}：该路径或其上级是文件`, { cause: error })
  }
}

async function writeInPlace(path: string, bytes: Content): Promise<void> {
  const before = await readFile(path)
  try {
    await writeFile(path, bytes)
  } catch (error) {
    await writeFile(path, before)
    throw error
  }
}

function isOthers(file: { uid: number; gid: number }): boolean {
  return process.getuid !== undefined && (file.uid !== process.getuid() || file.gid !== process.getgid?.())
}

function isRefusal(error: unknown): boolean {
  return ['EACCES', 'EPERM', 'EBUSY', 'EROFS', 'ETXTBSY'].includes(
    (error as NodeJS.ErrnoException).code ?? '',
  )
}
