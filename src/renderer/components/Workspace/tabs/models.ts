import { monaco } from '../../CodeEditor/monaco'
import { replaceText } from './replaceText'
import { changeTab, tabAt, tabById, useTabs, type EditorTab } from './useTabs'

type Model = monaco.editor.ITextModel

interface OpenModel {
  model: Model
  /** How the model names (`getAlternativeVersionId`) the text that the file holds. */
  savedVersion: number
  /** How the bridge names it; missing while there is no file. */
  fileVersion?: string
}

/** The texts of all open tabs, whichever pane shows them. Each lives as long as its tab. */
const models = new Map<string, OpenModel>()
useTabs.subscribe(({ tabs }, { tabs: before }) => {
  if (tabs === before) return
  for (const [id, { model }] of models) {
    const tab = tabById(id)
    if (tab) monaco.editor.setModelLanguage(model, tab.language)
    else disposeModel(id)
  }
})

/** The text that a tab shows from now on, as its file holds it. Undoing all changes makes it unmodified again. */
export function createModel({ id, name, language }: EditorTab, text = '', fileVersion?: string): Model {
  const model = monaco.editor.createModel(
    text,
    language,
    monaco.Uri.from({ scheme: 'inmemory', authority: name, path: `/${id}` }),
  )
  models.set(id, { model, savedVersion: model.getAlternativeVersionId(), fileVersion })
  model.onDidChangeContent(() => tellModified(id))
  return model
}

export const modelOf = (tabId: string): Model | undefined => models.get(tabId)?.model
export const textOf = (tabId: string): string => modelOf(tabId)?.getValue() ?? ''
export const fileVersionOf = (tabId: string): string | undefined => models.get(tabId)?.fileVersion

export function tabIdOf(model: Model): string | undefined {
  const id = model.uri.path.slice(1)
  return modelOf(id) === model ? id : undefined
}

/** Of an open file. */
export function modelForPath(path: string): Model | undefined {
  const tab = tabAt(path)
  return tab && modelOf(tab.id)
}

export function pathOfModel(model: Model): string | undefined {
  return tabById(tabIdOf(model) ?? null)?.path
}

/** The file holds what the model held at `savedVersion`, which is now unless told otherwise. */
export function markSaved(tabId: string, fileVersion: string, savedVersion?: number): void {
  const open = models.get(tabId)
  if (!open) return
  open.savedVersion = savedVersion ?? open.model.getAlternativeVersionId()
  open.fileVersion = fileVersion
  changeTab(tabId, { isOutdated: false, isGone: false })
  tellModified(tabId)
}

/** The file's text takes the place of whatever the tab held; undoing brings that back. */
export function takeFileText(tabId: string, text: string, fileVersion: string): void {
  const model = modelOf(tabId)
  if (!model) return
  replaceText(model, text)
  markSaved(tabId, fileVersion)
}

/** The next saving replaces this text of the file. */
export function setFileVersion(tabId: string, fileVersion: string): void {
  const open = models.get(tabId)
  if (open) open.fileVersion = fileVersion
}

function disposeModel(tabId: string): void {
  models.get(tabId)?.model.dispose()
  models.delete(tabId)
}

function tellModified(tabId: string): void {
  const { model, savedVersion } = models.get(tabId)!
  changeTab(tabId, { isModified: model.getAlternativeVersionId() !== savedVersion })
}
