import { lstat, unlink } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { messageOf } from '../../../shared/result'
import { ignoreMissing } from '../../base/files/fileEntry'
import { type CheckPlace, inOpenedFolder, linkText } from '../../base/files/openChecked'
import { entryPathOf, realPathOf } from '../../base/files/paths'
import { writeWholeAt } from '../../base/files/writeWhole'
import { fileQueue } from './fileQueue'
import { readBytes } from '../files/readText'
import type { TextEncoding } from '../../../shared/text/encodings'
import { decodeAs, encodeAs } from '../files/chosenEncoding'
import { decodeText, encodeText } from '../files/textFormat'
import { backupServiceIfAny } from './FileBackupService'

/** Who changes a file, and how the change is recorded. */
export interface Changer {
  /** Undefined if the user makes the change. */
  taskId?: string
  /** Whether to keep no former content, for example outside the workspace. */
  withoutHistory?: boolean
  signal?: AbortSignal
  /** Throws if the file may not be changed. Receives its path without links, just before the change. */
  checkPlace?: CheckPlace
  /** Receives the current and the new text. If it is set, nothing is written. */
  onPreview?: (diff: { original: string; modified: string }) => void
}

// A type, because the tools return it as a record of any fields.
export type Written = {
  backupId?: string
  /** A task would have written what the file already contains, so nothing was written. */
  isUnchanged?: true
}

type Changed<Answer> = Omit<Answer, 'text'> & Written

interface ChangeOptions {
  isWhole?: boolean
  /** The encoding that the user has chosen for the file. It isn't used if the file has another one. */
  from?: TextEncoding
  /** The encoding in which the text is written, if it isn't the file's own. */
  to?: TextEncoding
}

/**
 * Changes a text file. Every change to a text goes through this function. `edit` receives the current text (undefined
 * if the file doesn't exist) and may throw to refuse. The result is written in the file's own encoding. A file that
 * can't be decoded is only written if `isWhole` says that the new text replaces all of it.
 */
export function changeFile<Answer extends { text: string }>(
  path: string,
  by: Changer,
  edit: (before: string | undefined) => Answer | Promise<Answer>,
  { isWhole = false, from, to }: ChangeOptions = {},
): Promise<Changed<Answer>> {
  return changeBytes(path, by, async (bytes) => {
    const chosen = bytes && from && decodeAs(bytes, from)
    const before = chosen === undefined ? bytes && decodeText(bytes) : { text: chosen }
    if (before && !isWhole && chosen === undefined) {
      if (before.text.includes('\0')) throw new Error(`不是文本文件：${path}`)
      if (!before.format) throw new Error(`文件不是 UTF-8、UTF-16 或 GBK 编码，修改会损坏它：${path}`)
    }
    const { text, ...answer } = await edit(before?.text)
    by.onPreview?.({ original: before?.text ?? '', modified: text })
    const format = before && 'format' in before ? before.format : undefined
    const inChosen = to ?? (format ? undefined : from)
    return {
      answer,
      bytes: inChosen ? encodeAs(text, inChosen, to ? undefined : bytes) : encodeText(text, format),
    }
  })
}

/** Changes a binary file like `changeFile` changes a text. */
export function changeBytes<Answer>(
  path: string,
  by: Changer,
  edit: (before: Buffer | undefined) => Promise<{ bytes: Buffer; answer: Answer }>,
): Promise<Answer & Written> {
  const file = placeOf(path, by)
  return fileQueue.run(file, async () => {
    const before = await readBytes(file, (opened) => {
      if (opened !== file) throw new Error(linkText(path))
    })
    const { bytes, answer } = await edit(before)
    if (by.onPreview) return { ...answer, backupId: undefined }
    if (by.taskId !== undefined && before?.equals(bytes)) return { ...answer, isUnchanged: true as const }
    return { ...answer, backupId: await withBackup(file, by, () => writeWholeAt(file, bytes)) }
  })
}

/** Replaces a whole binary file. Returns the id of its backup. */
export function replaceBytes(path: string, bytes: Buffer, by: Changer): Promise<string | undefined> {
  const file = placeOf(path, by)
  return fileQueue.run(file, () => withBackup(file, by, () => writeWholeAt(file, bytes)))
}

function placeOf(path: string, { checkPlace }: Changer): string {
  const file = realPathOf(path)
  checkPlace?.(file)
  return file
}

/** Deletes a file, or a link without its target. */
export function deleteFile(path: string, by: Changer): Promise<Changed<{ deleted: true }>> {
  const file = entryPathOf(path)
  by.checkPlace?.(file)
  return fileQueue.run(file, async () => {
    const found = await lstat(file).catch(ignoreMissing)
    if (!found) throw new Error(`文件不存在：${path}`)
    if (found.isDirectory()) throw new Error(`file-delete 只删除文件，${path} 是目录`)
    if (!found.isFile() && !found.isSymbolicLink()) throw new Error(`不是普通文件：${path}`)
    return { backupId: await withBackup(file, by, () => deleteEntry(file), true), deleted: true as const }
  })
}

const deleteEntry = (path: string): Promise<void> =>
  inOpenedFolder(path, (folder) => unlink(join(folder, basename(path))))

/** Writes only if the backup succeeds, and returns the backup's id. Skips the backup if no service was created. */
async function withBackup(
  file: string,
  { taskId, withoutHistory, signal }: Changer,
  write: () => Promise<void>,
  isDeletion = false,
): Promise<string | undefined> {
  const backups = withoutHistory ? undefined : backupServiceIfAny()
  const id = await backups?.backup(file, taskId, isDeletion).catch((error: unknown) => {
    throw new Error(`没有改动文件，因为存不下撤销用的副本（${messageOf(error)}）`, { cause: error })
  })
  try {
    if (signal?.aborted) throw new Error('任务已停止，文件未改动')
    await write()
  } catch (error) {
    if (id) await backups!.discard(id)
    throw error
  }
  // An undo works without this copy too, but has to ask the user first.
  if (id)
    await backups!.saveAfter(id).catch((error) => console.warn('[FileBackup] 无法保存写入后的副本', error))
  return id
}
