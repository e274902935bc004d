import { readFileSync } from 'node:fs'
import { type FileHandle, mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { userDataFolder } from '../program/appFolders'
import { isMissing } from './fileEntry'
import { isNamedInside } from './paths'
import { renamePatiently } from './renamePatiently'
import { recordUnfinishedWrite } from './unfinishedWrites'
import { writeStartupLog } from '../program/startupLog'
import { jsonBytes } from '../text/jsonBytes'
import { KeyedQueue } from '../../../shared/KeyedQueue'

interface WriteOptions {
  /** Spaces per level; 0 writes a single line. */
  indent?: number
  /** The file's permissions, such as 0o600 for a file that only its owner may read. */
  mode?: number
}

const writes = new KeyedQueue()
/** Files with invalid content. The next write renames them instead of overwriting them. */
const damaged = new Set<string>()

/**
 * Returns the file's content; undefined if the file doesn't exist or is damaged. A damaged file stays in place, so
 * that the user can repair it. The next write keeps it under another name.
 */
export async function readJson<Value>(
  path: string,
  isValid: (value: unknown) => value is Value,
): Promise<Value | undefined> {
  const file = resolve(path)
  await writes.drained(file)
  try {
    return parseValid(file, await readFile(file, 'utf8'), isValid)
  } catch (error) {
    return handleUnreadable(file, error)
  }
}

/** Reads a small file while the program loads. Doesn't wait for writes in progress. */
export function readJsonSync<Value>(
  path: string,
  isValid: (value: unknown) => value is Value,
): Value | undefined {
  const file = resolve(path)
  try {
    return parseValid(file, readFileSync(file, 'utf8'), isValid)
  } catch (error) {
    return handleUnreadable(file, error)
  }
}

/**
 * Replaces the whole file in one step. The value is serialized immediately; writes of the same file keep their order.
 */
export function writeJson(path: string, value: unknown, options: WriteOptions = {}): Promise<void> {
  const file = resolve(path)
  const isOnOneLine = options.indent === 0 && isRecord(value)
  const content = isOnOneLine ? jsonBytes(value) : `${JSON.stringify(value, null, options.indent ?? 2)}\n`
  return writes.run(file, () => replaceFile(file, content, options.mode))
}

/** Waits for all writes in progress; called before the program exits. */
export function finishWrites(): Promise<void> {
  return writes.idle()
}

function parseValid<Value>(file: string, text: string, isValid: (value: unknown) => value is Value): Value {
  const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''))
  if (!isValid(value)) throw new Error('the content has another form than expected')
  damaged.delete(file)
  return value
}

function handleUnreadable(file: string, error: unknown): undefined {
  if (isMissing(error)) {
    damaged.delete(file)
  } else if (!damaged.has(file)) {
    damaged.add(file)
    writeStartupLog('JSON_FILE', `无法读取 ${file}：${messageOf(error)}`)
  }
  return undefined
}

async function replaceFile(
  file: string,
  content: string | Uint8Array,
  mode: number | undefined,
): Promise<void> {
  if (damaged.has(file)) await setAside(file)
  const fresh = `${file}.tmp`
  const forget = isNamedInside(userDataFolder(), file) ? undefined : await recordUnfinishedWrite(fresh)
  try {
    const handle = await openNew(fresh, mode)
    try {
      if (mode !== undefined) await handle.chmod(mode)
      await handle.writeFile(content)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await renamePatiently(fresh, file)
  } catch (error) {
    writeStartupLog('JSON_FILE', `无法写入 ${file}：${messageOf(error)}`) // callers often don't wait for the result
    await rm(fresh, { force: true }).catch(() => {})
    throw error
  } finally {
    await forget?.()
  }
}

/** Opens a new file. Creates its folder if it doesn't exist. */
async function openNew(file: string, mode: number | undefined): Promise<FileHandle> {
  try {
    return await open(file, 'w', mode)
  } catch (error) {
    if (!isMissing(error)) throw error
    await mkdir(dirname(file), { recursive: true })
    return open(file, 'w', mode)
  }
}

async function setAside(file: string): Promise<void> {
  const kept = `${file}.corrupt-${Date.now()}`
  try {
    await rename(file, kept)
    writeStartupLog('JSON_FILE', `损坏的文件已另存为 ${kept}`)
  } catch (error) {
    if (!isMissing(error)) throw error
  }
  damaged.delete(file)
}
