import { readFileSync } from 'node:fs'
import { type FileHandle, mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { userDataFolder } from '../program/appFolders'
import { isAbsent } from './fileEntry'
import { isNamedInside } from './paths'
import { noteUnfinishedWrite } from './unfinishedWrites'
import { writeStartupLog } from '../program/startupLog'
import { jsonBytes } from '../text/jsonBytes'
import { KeyedQueue } from '../../../shared/KeyedQueue'

interface WriteOptions {
  /** Blanks per level; 0 writes one line. */
  indent?: number
  /** Access rights of the file, such as 0o600 for one that only its owner may read. */
  mode?: number
}

const writes = new KeyedQueue()
/** Files whose content couldn't be used. The next write sets them aside. */
const damaged = new Set<string>()

/**
 * What the file holds; undefined when it is absent or damaged. A damaged file stays where it is, so that
 * its user can mend it, until something else is written in its place: then it is kept under another name.
 */
export async function readJson<Value>(
  path: string,
  isValid: (value: unknown) => value is Value,
): Promise<Value | undefined> {
  const file = resolve(path)
  await writes.drained(file)
  try {
    return usable(file, await readFile(file, 'utf8'), isValid)
  } catch (error) {
    return unreadable(file, error)
  }
}

/** For small files that are needed while the program loads. It doesn't see writes that are under way. */
export function readJsonSync<Value>(
  path: string,
  isValid: (value: unknown) => value is Value,
): Value | undefined {
  const file = resolve(path)
  try {
    return usable(file, readFileSync(file, 'utf8'), isValid)
  } catch (error) {
    return unreadable(file, error)
  }
}

/** Replaces the whole file in one step. The value is taken as it is now; writes of one file keep their order. */
export function writeJson(path: string, value: unknown, options: WriteOptions = {}): Promise<void> {
  const file = resolve(path)
  const isOnOneLine = options.indent === 0 && isRecord(value)
  const content = isOnOneLine ? jsonBytes(value) : `${JSON.stringify(value, null, options.indent ?? 2)}\n`
  return writes.run(file, () => replaceFile(file, content, options.mode))
}

/** Waits for all writes under way; called before the program ends. */
export function finishWrites(): Promise<void> {
  return writes.idle()
}

function usable<Value>(file: string, text: string, isValid: (value: unknown) => value is Value): Value {
  const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''))
  if (!isValid(value)) throw new Error('the content has another form than expected')
  damaged.delete(file)
  return value
}

function unreadable(file: string, error: unknown): undefined {
  if (isAbsent(error)) {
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
  const forget = isNamedInside(userDataFolder(), file) ? undefined : await noteUnfinishedWrite(fresh)
  try {
    const handle = await openNew(fresh, mode)
    try {
      if (mode !== undefined) await handle.chmod(mode)
      await handle.writeFile(content)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await renameOver(fresh, file)
  } catch (error) {
    writeStartupLog('JSON_FILE', `无法写入 ${file}：${messageOf(error)}`) // callers often don't wait for the end
    await rm(fresh, { force: true }).catch(() => {})
    throw error
  } finally {
    await forget?.()
  }
}

/** Its folder is there but for the first time. */
async function openNew(file: string, mode: number | undefined): Promise<FileHandle> {
  try {
    return await open(file, 'w', mode)
  } catch (error) {
    if (!isAbsent(error)) throw error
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
    if (!isAbsent(error)) throw error
  }
  damaged.delete(file)
}

/** On Windows a virus scanner or a reader may hold the old file for a moment. */
async function renameOver(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      const held = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (process.platform !== 'win32' || !held || attempt === 10) throw error
      await wait(attempt * 20)
    }
  }
}
