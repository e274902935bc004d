import { failure } from '../../../../shared/result'
import { languageForFileName } from '../../../fileTypes/fileTypes'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import type { TextEncoding } from '../../../../shared/text/encodings'
import { askWhichText } from './askWhichText'
import { chooseEncoding, writeInEncoding } from './encodings'
import { detachTab } from './updateTabPaths'
import { fileVersionOf, markSaved, modelOf, snapshotOf } from './models'
import { fileQueue, rereadTab } from './rereadTab'
import { forgetFileChanges, isBeingWritten, wasJustChanged } from './unfinishedWrites'
import { changeTab, tabById, useTabs, type EditorTab } from './useTabs'

interface SaveOptions {
  /** Shows no messages or questions. Tabs that would need one aren't saved. */
  silent?: boolean
}

/** Saves a tab. An untitled text gets a file first. Returns whether the text has been saved. */
export async function saveTab(id: string, { silent = false }: SaveOptions = {}): Promise<boolean> {
  const tab = tabById(id)
  if (tab?.kind !== 'text') return false
  if (silent) return isSavable(tab) && saveIfStill(id)
  if (tab.readOnly) return failed('🔒 只读文件，无法保存')
  if (!tab.path) return saveTabAs(id)
  if (isBeingWritten(id)) return resolveConflict(tab, '另一个程序正在写这个文件')
  const known = fileVersionOf(id)
  const written = await write(id)
  if (written.success) return saved()
  if (written.found === 'another') {
    await rereadTab(id)
    const hasMerged = fileVersionOf(id) !== known
    return hasMerged ? saveTab(id) : resolveConflict(tab, written.error)
  }
  return written.found === 'nothing' ? writeAnyway(id) : failed(`❌ 保存失败: ${written.error}`)
}

/** Tabs whose automatic save had to wait, because their files have been changed by another program. */
const postponed = new Set<string>()

async function saveIfStill(id: string): Promise<boolean> {
  const isSaved = (await write(id, { ifStill: true })).success
  if (!isSaved) postponed.add(id)
  return isSaved
}

/** Updates a tab after its file has changed on disk, and repeats an automatic save that had to wait for that. */
export async function followFile(id: string): Promise<void> {
  const onStill = async () => {
    await rereadTab(id)
    if (postponed.delete(id) && tabById(id)?.isModified) await saveTab(id, { silent: true })
  }
  await rereadTab(id, { onStill: () => void onStill() })
}

/** Asks for a path and saves the tab there. */
export async function saveTabAs(id: string): Promise<boolean> {
  const tab = tabById(id)
  const model = modelOf(id)
  if (tab?.kind !== 'text' || !model) return false
  if (tab.readOnly) return failed('🔒 只读文件，无法保存')
  const state = snapshotOf(model)
  const place = tab.path ?? [folderPath(), tab.name].filter(Boolean).join('/')
  const chosen = await hostApi.file.saveAs(state.fileText, place).catch(failure)
  if (!chosen) return false
  if ('error' in chosen) return failed(`❌ 保存失败: ${chosen.error}`)
  const { path, name, version } = chosen
  detachTab(path, id)
  chooseEncoding(path)
  changeTab(id, { path, name, language: languageForFileName(name), encoding: undefined })
  markSaved(id, version, state)
  return saved()
}

/** Saves all modified tabs that have a file. */
export async function saveAllTabs(): Promise<void> {
  await saveSilently()
  for (const { id } of savableModifiedTabs()) if (!(await saveTab(id))) return
  const isUntitledLeft = useTabs.getState().tabs.some(({ isModified, path }) => isModified && !path)
  showToast(isUntitledLeft ? '✅ 已保存（未命名的文件除外）' : '✅ 已保存')
}

export const savableModifiedTabs = (): EditorTab[] =>
  useTabs.getState().tabs.filter((tab) => tab.isModified && isSavable(tab))

/** Tabs for which the user is being asked whether to save them. */
const waitingForAnswer = new Set<string>()

/** Asks the user a question, and prevents automatic saving of these tabs until there is an answer. */
export async function whileAsking<Answer>(ids: string[], ask: () => Promise<Answer>): Promise<Answer> {
  for (const id of ids) waitingForAnswer.add(id)
  try {
    return await ask()
  } finally {
    for (const id of ids) waitingForAnswer.delete(id)
  }
}

/** Saves all at once, because the page may be closing. */
export async function saveSilently(): Promise<void> {
  const tabs = savableModifiedTabs().filter(({ id }) => !waitingForAnswer.has(id))
  await Promise.all(tabs.map(({ id }) => saveTab(id, { silent: true })))
}

const isSavable = ({ path, readOnly, kind }: EditorTab): boolean =>
  path !== undefined && !readOnly && kind === 'text'

type Written = Awaited<ReturnType<typeof hostApi.workspace.writeFile>>

interface WriteOptions {
  anyway?: boolean
  ifStill?: boolean
  /** Another encoding than the file has. */
  encoding?: TextEncoding
}

/**
 * Writes a tab's text to its file. Fails if the file has been changed since it was read, unless `anyway` is set, or with
 * `ifStill` if another program has changed it within the last seconds.
 */
function write(
  id: string,
  { anyway = false, ifStill = false, encoding }: WriteOptions = {},
): Promise<Written> {
  return fileQueue.run(id, async () => {
    const path = tabById(id)?.path
    const model = modelOf(id)
    if (!path || !model) return failure('标签已关闭')
    if (ifStill && wasJustChanged(id)) return failure('另一个程序刚刚改过这个文件')
    const state = snapshotOf(model)
    const replaces = anyway ? undefined : fileVersionOf(id)
    const written: Written = await writeInEncoding(path, state.fileText, replaces, encoding).catch(failure)
    if (!written.success) return written
    markSaved(id, written.version, state)
    forgetFileChanges(id)
    return written
  })
}

/** Reads a tab's file again in another encoding. Unsaved changes would be lost, so they have to be saved before. */
export async function reopenWithEncoding({ id, path }: EditorTab, encoding: TextEncoding): Promise<void> {
  if (!path) return
  const read = await hostApi.workspace.readFile(path, encoding)
  if (tabById(id)?.isModified) return showToast('⚠️ 这里还有未保存的改动，请先保存或撤销，再换编码打开')
  if ('error' in read) return showToast(`❌ 无法读取文件: ${read.error}`)
  if (read.undecodable || read.encoding !== encoding)
    return showToast(`⚠️ 这个文件不是 ${encoding} 编码，没有改变`)
  chooseEncoding(path, encoding)
  await rereadTab(id, { discardChanges: true })
}

/** Saves a tab in another encoding. Refuses, and names the characters, if the encoding lacks some. */
export async function saveWithEncoding(
  { id, path, readOnly }: EditorTab,
  encoding: TextEncoding,
): Promise<void> {
  if (readOnly) return showToast('🔒 只读文件，无法保存')
  if (!path) return showToast('⚠️ 请先保存到一个文件')
  const written = await write(id, { encoding })
  if (!written.success) return showToast(`❌ 没有保存: ${written.error}`)
  chooseEncoding(path, encoding)
  changeTab(id, { encoding })
  showToast(`✅ 已保存为 ${encoding}`)
}

async function writeAnyway(id: string): Promise<boolean> {
  const written = await write(id, { anyway: true })
  return written.success ? saved() : failed(`❌ 保存失败: ${written.error}`)
}

/** Lets the user choose which text to keep when the file and the tab have conflicting changes. */
export async function resolveConflict(tab: EditorTab, problem = '磁盘上的文件已被更改'): Promise<boolean> {
  const { id } = tab
  const choice = tab.isModified ? await askWhichText(tab, problem) : 'theirs'
  if (choice === 'mine') return writeAnyway(id)
  if (choice === 'theirs') await rereadTab(id, { discardChanges: true })
  return choice === 'theirs'
}

function saved(): true {
  showToast('✅ 已保存')
  return true
}

function failed(reason: string): false {
  showToast(reason)
  return false
}
