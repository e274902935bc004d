/*
 * Creates, renames and deletes entries through the host and then brings the explorer in line.
 * Starting to create or rename merely sets `naming` in the tree store, which makes a row show a
 * field; the typed name comes back through `applyName`, which picks the operation. Failures end in
 * a toast, and for naming also in `false`, which keeps the field open. After a success the parent
 * folder is read again before the entry is revealed, because only entries in the tree's rows can
 * be selected there.
 */
import { messageOf } from '../../../../../shared/result'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { askIfSure } from '../../../controls/overlays/ask'
import { showToast } from '../../../controls/overlays/Toast'
import { isInsideAny, parentOf, pathIn } from '../../../../fileTypes/paths'
import { updateTabPaths } from '../../tabs/updateTabPaths'
import { updateBreakpointPaths } from '../../debugging/breakpoints'
import { openPathInTab } from '../../tabs/openFile'
import { revealInExplorer } from '../reveal'
import type { EntryRow } from '../tree/rows'
import { entriesShown, select } from '../tree/selection'
import { updateTreePaths, refreshFolders, unfold, useTree, type Naming } from '../tree/useTree'

/**
 * The return type is the literal `false`, so a caller can report an error and fail in one
 * statement.
 */
export function showFailure(what: string, error: string): false {
  showToast(`❌ ${what}: ${error}`)
  return false
}

/** Shows a field for the name of a new file or folder. */
export async function startCreating(kind: 'file' | 'folder', parent: string): Promise<void> {
  useTree.setState({ naming: { kind, parent } })
  // The root's entries are listed whether or not it is in `unfolded`; any other parent must be
  // unfolded for the new row to appear.
  if (parent !== useTree.getState().root) await unfold(parent)
}

export const startRenaming = (path: string): void => useTree.setState({ naming: { kind: 'rename', path } })

/** Creates or renames an entry. Returns whether that worked; if not, the user has seen the error. */
export async function applyName(naming: Naming, name: string): Promise<boolean> {
  try {
    // The `await` matters here: without it a rejected promise would leave the function without
    // passing through the `catch`.
    if (naming.kind === 'rename') return await rename(naming.path, name)
    return await (naming.kind === 'file' ? createFile : createFolder)(naming.parent, name)
  } catch (error) {
    return showFailure('操作失败', messageOf(error))
  }
}

async function createFile(parent: string, name: string): Promise<boolean> {
  const made = await hostApi.workspace.createFile(parent, name)
  if (!made.success) return showFailure('创建文件失败', made.error)
  // The path comes from the host's answer and isn't joined here, so the entry revealed and opened
  // is the one the host reports.
  await showNew(parent, made.path)
  await openPathInTab(made.path)
  return true
}

async function createFolder(parent: string, name: string): Promise<boolean> {
  const path = pathIn(parent, name)
  // The disk is asked only if the name itself is acceptable, and `createDir` runs only if neither
  // check found a problem.
  const error = nameProblem(name) ?? (await existingEntryProblem(path))
  const made = error ? { success: false as const, error } : await hostApi.fsBridge.createDir(path)
  if (!made.success) return showFailure('创建目录失败', made.error)
  await showNew(parent, path)
  return true
}

async function rename(path: string, name: string): Promise<boolean> {
  const to = pathIn(parentOf(path), name)
  const error = nameProblem(name)
  const renamed = error ? { success: false as const, error } : await hostApi.fsBridge.rename(path, to)
  if (!renamed.success) return showFailure('重命名失败', renamed.error)
  // The stored paths change before the parent is read again, so a renamed folder that was unfolded
  // stays unfolded under its new name.
  updateMovedPaths(path, to)
  await showNew(parentOf(path), to)
  return true
}

/** Updates the tree, tabs and breakpoints after an entry has been moved or renamed. */
export function updateMovedPaths(from: string, to: string): void {
  updateTreePaths(from, to)
  updateTabPaths(from, to)
  updateBreakpointPaths(from, to)
}

async function showNew(parent: string, path: string): Promise<void> {
  // Revealing looks for the entry among the rows, so the folder's new content must be there first.
  await refreshFolders([parent])
  await revealInExplorer(path)
}

/**
 * Refuses a slash or backslash anywhere, and names made only of dots, since `..` would lead out of
 * the parent. `.env` and `a..b` pass.
 */
const nameProblem = (name: string): string | undefined =>
  /[\\/]/.test(name) || /^\.+$/.test(name) ? '名称里不能有 / 和 \\' : undefined

/**
 * A check that fails counts as a problem too, so nothing is created while it is unknown whether
 * the path is taken.
 */
async function existingEntryProblem(path: string): Promise<string | undefined> {
  const found = await hostApi.fsBridge.exists(path)
  if ('error' in found) return found.error
  return found.exists ? `已存在同名文件：${fileNameOf(path)}` : undefined
}

export async function deleteEntries(entries: EntryRow[]): Promise<void> {
  const [first] = entries
  if (!first) return
  const isSure = await askIfSure(
    entries.length === 1 ? `确定要删除 "${first.name}" 吗？` : `确定要删除这 ${entries.length} 项吗？`,
    '删除',
    `${entries.some(({ kind }) => kind === 'folder') ? '这将删除整个目录及其内容。' : ''}删除后无法恢复。`,
  )
  if (!isSure) return
  // Must be worked out before deleting and refreshing, while the entries still have a position
  // among the rows.
  const next = entryAfter(entries)
  const results = await Promise.all(
    entries.map(({ path, kind }) => hostApi.workspace.delete(path, kind === 'folder')),
  )
  // The deletions run side by side, so some can succeed while others fail. Each failure is shown,
  // and the parents are read again in either case.
  for (const result of results) if (!result.success) showFailure('删除失败', result.error)
  await refreshFolders(entries.map(({ path }) => parentOf(path)))
  if (next) select(next)
}

/** Returns the entry to select after these have been deleted. */
function entryAfter(entries: EntryRow[]): string | undefined {
  const gone = new Set(entries.map(({ path }) => path))
  const shown = entriesShown().map(({ path }) => path)
  // The search starts at the last deleted entry and goes down, then up from there. With rows a, b,
  // c, d, deleting b and c selects d, and deleting d selects c. Entries inside a deleted folder
  // are passed over.
  const at = shown.indexOf(entries.at(-1)!.path)
  const stays = (path: string) => !gone.has(path) && !isInsideAny(gone, path)
  return shown.slice(at).find(stays) ?? shown.slice(0, at).findLast(stays)
}
