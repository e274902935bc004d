import { create } from 'zustand'
import type { OperationResult } from '../../../../../shared/result'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { askToChoose } from '../../../controls/overlays/ask'
import { showToast } from '../../../controls/overlays/Toast'
import { pathExists } from '../../../controls/files/pathExists'
import { pathsOfFiles } from '../../folder/pathsOfFiles'
import { isWithin, parentOf, pathIn } from '../../../../fileTypes/paths'
import { showFailure, updateMovedPaths } from './entries'
import type { EntryRow } from '../tree/rows'
import { select } from '../tree/selection'
import { refreshFolders, unfold, useTree } from '../tree/useTree'

/** A message is shown if copying or moving takes longer than this. */
const SLOW_MS = 700

export type Transfer = 'move' | 'copy'

interface Clipboard {
  /** The paths of the entries that were cut or copied. */
  paths: string[]
  transfer: Transfer
}

/** The explorer's clipboard. It is separate from the system's. */
export const useClipboard = create<Clipboard>()(() => ({ paths: [], transfer: 'copy' }))

/** Cuts or copies entries. */
export const putInClipboard = (entries: EntryRow[], transfer: Transfer): void =>
  useClipboard.setState({ paths: entries.map(({ path }) => path), transfer })

export const clearClipboard = (): void => useClipboard.setState({ paths: [] })

/** Pastes into a folder. Entries that could not be pasted stay in the clipboard. */
export async function paste(folder: string): Promise<void> {
  const { paths, transfer } = useClipboard.getState()
  // If the copied folder itself is still selected, paste beside it, not into it.
  const place = paths.includes(folder) ? parentOf(folder) : folder
  useClipboard.setState({ paths: await transferInto(place, paths, transfer) })
}

/** Copies files from another program into a folder. */
export async function copyFromOutside(files: FileList, folder: string): Promise<void> {
  await transferInto(folder, await pathsOfFiles(files, '在系统的文件管理器里复制'), 'copy')
}

/**
 * Moves or copies entries into a folder, and asks first if
 * names are taken. Returns the paths that were not transferred.
 */
export async function transferInto(folder: string, paths: string[], transfer: Transfer): Promise<string[]> {
  const wanted = transfer === 'move' ? paths.filter((path) => parentOf(path) !== folder) : paths
  const existing = await existingNames(folder, wanted)
  const choice = existing.length > 0 ? await askAboutTakenNames(existing) : 'keep-both'
  if (!choice) return paths
  const brought: string[] = []
  const left: string[] = []
  for (const path of wanted) {
    const to = pathIn(folder, fileNameOf(path))
    // If two sources have the same name, the second must not replace the first.
    const replaces = choice === 'replace' && existing.includes(fileNameOf(path)) && !brought.includes(to)
    const place = replaces ? to : await freePath(to)
    const done = isWithin(path, folder)
      ? { success: false as const, error: `不能把目录放进它自己里面：${fileNameOf(path)}` }
      : await transferEntry(path, place, transfer, replaces)
    if (done.success) brought.push(place)
    else {
      left.push(path)
      showFailure(transfer === 'move' ? '移动失败' : '复制失败', done.error)
    }
  }
  await refreshFolders([folder, ...wanted.map(parentOf)])
  if (folder !== useTree.getState().root) await unfold(folder)
  if (brought.length > 0) select(...brought)
  return left
}

/**
 * Returns the names that already exist in the folder. A copy
 * beside its original gets a new name without a question.
 */
async function existingNames(folder: string, paths: string[]): Promise<string[]> {
  const others = paths.filter((path) => parentOf(path) !== folder).map(fileNameOf)
  const found = await Promise.all(others.map((name) => pathExists(pathIn(folder, name))))
  return others.filter((_, at) => found[at])
}

const askAboutTakenNames = (names: string[]) =>
  askToChoose<'replace' | 'keep-both'>({
    title: names.length === 1 ? `这里已有 "${names[0]}"` : `这里已有 ${names.length} 个同名的项`,
    message: '替换后无法恢复原来的内容。同名的目录会合并，其中同名的文件会被替换。',
    choices: [
      { label: '替换', answer: 'replace', isDanger: true },
      { label: '保留两者', answer: 'keep-both' },
    ],
  })

async function transferEntry(
  from: string,
  to: string,
  transfer: Transfer,
  replaces: boolean,
): Promise<OperationResult> {
  const slow = setTimeout(
    () => showToast(`⏳ 正在${transfer === 'move' ? '移动' : '复制'} "${fileNameOf(from)}"…`),
    SLOW_MS,
  )
  try {
    if (transfer === 'copy') return await hostApi.fsBridge.copy(from, to, !replaces)
    const moved = replaces ? await moveOver(from, to) : await hostApi.fsBridge.rename(from, to)
    if (moved.success) updateMovedPaths(from, to)
    return moved
  } finally {
    clearTimeout(slow)
  }
}

/** Deletes the source only after everything has been copied. */
async function moveOver(from: string, to: string): Promise<OperationResult> {
  const copied = await hostApi.fsBridge.copy(from, to)
  if (!copied.success) return copied
  const deleted = await hostApi.workspace.delete(from, true)
  return deleted.success ? deleted : { success: false, error: `已经复制过去，但原来的${deleted.error}` }
}

/** Returns the path, with a number after the name if it is taken. */
async function freePath(path: string): Promise<string> {
  const extension = /(?<=[^\\/])\.[^.\\/]*$/.exec(path)?.[0] ?? ''
  const start = path.slice(0, path.length - extension.length)
  for (let number = 1; ; number++) {
    const numbered = number === 1 ? path : `${start} (${number})${extension}`
    if (!(await pathExists(numbered))) return numbered
  }
}
