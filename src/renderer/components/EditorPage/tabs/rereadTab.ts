import { KeyedQueue } from '../../../../shared/KeyedQueue'
import { pathExists } from '../../controls/files/pathExists'
import { loadFile, type LoadedFile } from './loadFile'
import {
  createModel,
  fileTextOf,
  fileVersionOf,
  mergeFileText,
  modelOf,
  replaceWithFileText,
  textOf,
} from './models'
import { isBeingWritten, noteFileChange } from './unfinishedWrites'
import { changeTab, tabById } from './useTabs'

/** Runs reads and writes of a tab's file one after another. */
export const fileQueue = new KeyedQueue()

interface RereadOptions {
  /** Takes the file's text even if unsaved changes get lost. */
  discardChanges?: boolean
  /** To be given if the file has just changed. Called once it has stayed the same for some seconds. */
  onStill?(): void
}

/**
 * Updates a tab after its file has changed on disk. Unsaved changes are merged unless `discardChanges` is set;
 * if both changed the same lines, or the file is empty now, the user is asked. While another program is still writing
 * the file, a tab with unsaved changes stays as it is.
 */
export function rereadTab(
  id: string,
  { discardChanges = false, onStill }: RereadOptions = {},
): Promise<void> {
  return fileQueue.run(id, async () => {
    const { path, name } = tabById(id) ?? {}
    if (!path || !name) return
    const isGone = (await pathExists(path)) === false
    changeTab(id, { isGone })
    const loaded = isGone ? undefined : await loadFile(path, name).catch(() => undefined)
    if (!loaded) return
    const isKnown = loaded.text !== undefined && loaded.text.version === fileVersionOf(id)
    if (onStill && !isKnown) noteFileChange(id, { isCut: isCut(id, loaded), onStill })
    const replacesText = discardChanges || (!isKnown && !losesChanges(id, loaded))
    if (!replacesText && isBeingWritten(id)) return
    const isOutdated = !replacesText && !isKnown && !merge(id, loaded)
    changeTab(id, { isOutdated, encoding: loaded.shown.encoding })
    if (replacesText) replaceContent(id, loaded)
  })
}

const isCut = (id: string, { text }: LoadedFile): boolean =>
  text !== undefined && text.content.length < (fileTextOf(id)?.length ?? 0) / 2

const merge = (id: string, { shown, text }: LoadedFile): boolean =>
  text !== undefined &&
  text.content !== '' &&
  !shown.readOnly &&
  mergeFileText(id, text.content, text.version)

const losesChanges = (id: string, { text }: LoadedFile): boolean =>
  Boolean(tabById(id)?.isModified) && text?.content !== textOf(id)

function replaceContent(id: string, { shown, text }: LoadedFile): void {
  const tab = tabById(id)
  if (!tab) return
  if (text && modelOf(id)) replaceWithFileText(id, text.content, text.version)
  else if (text) createModel(tab, text.content, text.version)
  changeTab(id, shown)
}
