/*
 * Replaces the found matches in one file or in all, and undoes the latest replacement. Both ways
 * of replacing pass a callback to `runReplacement`, which holds the `isReplacing` lock, supplies
 * the options and paths of the shown results, and turns the returned text or a thrown error into a
 * toast. Unsaved tabs are saved before the host changes their files. Replacing and undoing both
 * end with a new search, since the listed positions no longer fit.
 */
import type { ReplaceOptions } from '../../../../shared/hostApi/workspace'
import { messageOf } from '../../../../shared/result'
import { askToChoose } from '../../controls/overlays/ask'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { saveTab } from '../tabs/saveTab'
import { tabAt } from '../tabs/useTabs'
import { runWorkspaceSearch, useSearch, type Found } from './useSearch'

export async function replaceInOneFile(path: string): Promise<void> {
  await runReplacement(async (options) => {
    if (!(await saveBeforeReplace(path))) return '⚠️ 文件有未保存的改动，没有替换'
    const result = await hostApi.workspace.replaceInFile(path, options)
    if (!result.success) throw new Error(result.error)
    // If nothing was replaced, this also withdraws the offer to undo an earlier replacement. An
    // error leaves the offer as it was.
    useSearch.setState({ canUndo: result.replaced })
    return result.replaced ? '✅ 替换完成' : '⚠️ 文件已变化，没有可替换的内容'
  })
}

/** Replaces all matches in all files, after the user has confirmed the number. */
export async function replaceInAllFiles(): Promise<void> {
  const { found, isReplacing } = useSearch.getState()
  // `runReplacement` checks the state again, because it may change while the question is open.
  if (!found?.hits.length || isReplacing || !(await confirmReplace(found))) return
  await runReplacement(async (options, folder, paths) => {
    const areSafe = await Promise.all(paths.map(saveBeforeReplace))
    // `Promise.all` keeps the order of the paths, so the indexes match.
    const safe = paths.filter((_, index) => areSafe[index])
    const result = await hostApi.workspace.replaceAllFiles(folder, safe, options)
    if (!result.success) throw new Error(result.error)
    useSearch.setState({ canUndo: result.replacedCount > 0 })
    const done = `已替换 ${result.replacedCount} 个文件`
    // Files that couldn't be saved count as failed: of 10 files with 8 saved and 1 error, 1 + 10 -
    // 8 = 3 failed.
    const failed = result.errorCount + paths.length - safe.length
    return failed > 0 ? `⚠️ ${done}，${failed} 个文件失败` : `✅ ${done}`
  })
}

function confirmReplace({ hits, options, incomplete }: Found): Promise<true | null> {
  // Counts marks rather than hits, because one line can contain several matches.
  const places = hits.reduce((count, { marks }) => count + marks.length, 0)
  const files = [...new Set(hits.map(({ path }) => path))]
  const inPackages = files.filter((path) => /[\\/]node_modules[\\/]/.test(path)).length
  const others = inPackages > 0 ? `（其中 ${inPackages} 个在 node_modules 里）` : ''
  const { replaceText } = useSearch.getState()
  const result = replaceText ? `替换为“${shortened(replaceText)}”` : '删除'
  return askToChoose({
    title: '全部替换',
    message: `${files.length} 个文件${others}中的${incomplete ? '至少 ' : ' '}${places} 处“${shortened(options.query)}”将被${result}。`,
    choices: [{ label: '全部替换', answer: true }],
  })
}

const shortened = (text: string) => (text.length > 60 ? `${text.slice(0, 60)}…` : text)

/** Undoes the latest replacement. */
export async function undoReplace(): Promise<void> {
  // Cleared before the host is called, so that the same replacement isn't offered for undoing
  // twice.
  useSearch.setState({ canUndo: false })
  const { restoredCount, errorCount } = await hostApi.workspace.undoReplace()
  const changed = errorCount > 0 ? `，${errorCount} 个文件之后又有改动，没有恢复` : ''
  showToast(`${errorCount > 0 || restoredCount === 0 ? '⚠️' : '✅'} 已恢复 ${restoredCount} 个文件${changed}`)
  await runWorkspaceSearch()
}

/**
 * Saves a file's unsaved changes before replacing in it, because otherwise the tab and the file would have
 * conflicting changes. Returns whether the file can be changed.
 */
async function saveBeforeReplace(path: string): Promise<boolean> {
  // A file without a tab, or with an unmodified one, can be changed right away.
  const tab = tabAt(path)
  return !tab?.isModified || saveTab(tab.id, { silent: true })
}

/**
 * Does the actual replacing and returns the text of the toast. It may throw, which is reported as
 * a failure.
 */
type Replace = (options: ReplaceOptions, folder: string, paths: string[]) => Promise<string>

/** Runs one replacement at a time, and searches again afterwards. */
async function runReplacement(replace: Replace): Promise<void> {
  const { found, replaceText, isReplacing } = useSearch.getState()
  const folder = folderPath()
  if (!folder || !found?.hits.length || isReplacing) return
  // Nothing is awaited between the check and this line, so a second call can't slip in.
  useSearch.setState({ isReplacing: true })
  const paths = [...new Set(found.hits.map(({ path }) => path))]
  // Takes the options from the results, not from the current fields, so that a query edited since
  // then doesn't change what is replaced. Catching here lets the steps below run after a failure
  // too.
  const outcome = await replace({ ...found.options, replaceText }, folder, paths).catch(
    (error) => `❌ 替换失败: ${messageOf(error)}`,
  )
  // The lock is held until the list is up to date.
  await runWorkspaceSearch()
  useSearch.setState({ isReplacing: false })
  showToast(outcome)
}
