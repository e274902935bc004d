import type { Unsubscribe } from '../../../../shared/result'
import { mergeTexts } from '../../../../shared/text/diff/mergeTexts'
import { monaco } from '../../CodeEditor/monaco'
import { inLinesOf, replaceText } from '../../CodeEditor/replaceText'
import { changeTab, tabAt, tabById, useTabs, type EditorTab } from './useTabs'

type Model = monaco.editor.ITextModel

interface OpenModel {
  model: Model
  /** The `getAlternativeVersionId` of the model when its text was last equal to the file's. */
  savedVersion: number
  /** The file's version, as returned by `workspace.readFile`; undefined for an untitled text. */
  fileVersion?: string
  /** The file's text, if it is known. */
  fileText?: string
}

/** The text models of all open tabs. Both panes share them; each lives as long as its tab. */
const models = new Map<string, OpenModel>()
useTabs.subscribe(({ tabs }, { tabs: before }) => {
  if (tabs === before) return
  for (const [id, { model }] of models) {
    const tab = tabById(id)
    if (!tab) {
      disposeModel(id)
      continue
    }
    monaco.editor.setModelLanguage(model, tab.language)
    // Monaco shows the file name from `path`, but finds the model by `uri.toString()`, which Monaco has cached.
    Object.assign(model.uri, { path: pathFor(tab) })
  }
})

/** Monaco shows the last segment as the file name. */
const pathFor = ({ id, name }: EditorTab) => `/${id}/${name}`

const editListeners = new Set<(path: string) => void>()

/** Calls the listener with the path of an open file whenever its text changes in the editor. */
export const onFileEdited = (listener: (path: string) => void) => void editListeners.add(listener)

/**
 * Creates the text model of a tab with the file's text. Undoing all changes makes the tab unmodified again.
 */
export function createModel(tab: EditorTab, text = '', fileVersion?: string): Model {
  const { id, language } = tab
  const model = monaco.editor.createModel(
    text,
    language,
    monaco.Uri.from({ scheme: 'inmemory', path: pathFor(tab) }),
  )
  models.set(id, {
    model,
    savedVersion: model.getAlternativeVersionId(),
    fileVersion,
    fileText: model.getValue(),
  })
  model.onDidChangeContent(() => {
    updateModified(id)
    const path = tabById(id)?.path
    if (path) for (const listener of editListeners) listener(path)
  })
  return model
}

export const modelOf = (tabId: string): Model | undefined => models.get(tabId)?.model
export const textOf = (tabId: string): string => modelOf(tabId)?.getValue() ?? ''
export const fileVersionOf = (tabId: string): string | undefined => models.get(tabId)?.fileVersion
export const fileTextOf = (tabId: string): string | undefined => models.get(tabId)?.fileText

/** Returns the unsaved texts of all open files. */
export const unsavedTexts = () =>
  useTabs
    .getState()
    .tabs.flatMap(({ id, path, isModified }) => (path && isModified ? { path, text: textOf(id) } : []))

export function tabIdOf(model: Model): string | undefined {
  const id = model.uri.path.split('/')[1]!
  return modelOf(id) === model ? id : undefined
}

/** Returns the model of an open file. */
export function modelForPath(path: string): Model | undefined {
  const tab = tabAt(path)
  return tab && modelOf(tab.id)
}

export function pathOfModel(model: Model): string | undefined {
  return tabById(tabIdOf(model) ?? null)?.path
}

/** Returns a model's current text and version, to be passed to `markSaved` later. */
export const snapshotOf = (model: Model) => ({
  savedVersion: model.getAlternativeVersionId(),
  fileText: model.getValue(),
})

/** Records that the file contains the text that the model had at the time of `then`. */
export function markSaved(tabId: string, fileVersion: string, then: ReturnType<typeof snapshotOf>): void {
  const open = models.get(tabId)
  if (!open) return
  Object.assign(open, then, { fileVersion })
  changeTab(tabId, { isOutdated: false, isGone: false })
  updateModified(tabId)
}

type PlaceKeeper = (model: Model) => () => void
const placeKeepers = new Set<PlaceKeeper>()

/** Calls `keep` before a tab's text is replaced with its file's, and the function that it returns afterwards. */
export function onFileTextTaken(keep: PlaceKeeper): Unsubscribe {
  placeKeepers.add(keep)
  return () => placeKeepers.delete(keep)
}

/** Replaces a tab's text with the file's. The user can undo that. */
export function replaceWithFileText(tabId: string, text: string, fileVersion: string): void {
  const model = modelOf(tabId)
  if (!model) return
  const restores = [...placeKeepers].map((keep) => keep(model))
  replaceText(model, text)
  for (const restore of restores) restore()
  markSaved(tabId, fileVersion, snapshotOf(model))
}

/** Sets the version of the file that the next save may replace. */
export function setFileVersion(tabId: string, fileVersion: string, fileText?: string): void {
  const open = models.get(tabId)
  if (open) Object.assign(open, { fileVersion, fileText: fileText && inLinesOf(open.model, fileText) })
}

/** Merges the file's new text with the unsaved changes. Returns false if both changed the same lines. */
export function mergeFileText(tabId: string, text: string, fileVersion: string): boolean {
  const open = models.get(tabId)
  if (open?.fileText === undefined) return false
  const { model } = open
  const theirs = inLinesOf(model, text)
  const merged = mergeTexts(open.fileText, model.getValue(), theirs)
  if (merged === undefined) return false
  // The merged text differs from the file's, so undoing never makes the tab unmodified.
  Object.assign(open, { savedVersion: -1, fileVersion, fileText: theirs })
  replaceText(model, merged)
  return true
}

function disposeModel(tabId: string): void {
  models.get(tabId)?.model.dispose()
  models.delete(tabId)
}

function updateModified(tabId: string): void {
  const { model, savedVersion } = models.get(tabId)!
  changeTab(tabId, { isModified: model.getAlternativeVersionId() !== savedVersion })
}
