import { mergeTexts } from '../../../../shared/text/diff/mergeTexts'
import { monaco } from '../../CodeEditor/monaco'
import { inLinesOf, replaceText } from '../../CodeEditor/replaceText'
import { changeTab, tabAt, tabById, useTabs, type EditorTab } from './useTabs'

type Model = monaco.editor.ITextModel

interface OpenModel {
  model: Model
  /** How the model names (`getAlternativeVersionId`) the text that the file holds. */
  savedVersion: number
  /** How the bridge names it; missing while there is no file. */
  fileVersion?: string
  /** That text, where it is known. */
  fileText?: string
}

/** The texts of all open tabs, whichever pane shows them. Each lives as long as its tab. */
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
    // The widget reads the file's name here. It finds the text by `uri.toString()`, which stays as it was first made.
    Object.assign(model.uri, { path: pathFor(tab) })
  }
})

/** The widget shows the last part. */
const pathFor = ({ id, name }: EditorTab) => `/${id}/${name}`

/** The text that a tab shows from now on, as its file holds it. Undoing all changes makes it unmodified again. */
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
  model.onDidChangeContent(() => tellModified(id))
  return model
}

export const modelOf = (tabId: string): Model | undefined => models.get(tabId)?.model
export const textOf = (tabId: string): string => modelOf(tabId)?.getValue() ?? ''
export const fileVersionOf = (tabId: string): string | undefined => models.get(tabId)?.fileVersion

export function tabIdOf(model: Model): string | undefined {
  const id = model.uri.path.split('/')[1]!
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

/** A model's text at one moment. */
export const stateOf = (model: Model) => ({
  savedVersion: model.getAlternativeVersionId(),
  fileText: model.getValue(),
})

/** The file holds what the model held then. */
export function markSaved(tabId: string, fileVersion: string, then: ReturnType<typeof stateOf>): void {
  const open = models.get(tabId)
  if (!open) return
  Object.assign(open, then, { fileVersion })
  changeTab(tabId, { isOutdated: false, isGone: false })
  tellModified(tabId)
}

/** The file's text takes the place of whatever the tab held; undoing brings that back. */
export function takeFileText(tabId: string, text: string, fileVersion: string): void {
  const model = modelOf(tabId)
  if (!model) return
  replaceText(model, text)
  markSaved(tabId, fileVersion, stateOf(model))
}

/** The next saving replaces this text of the file. */
export function setFileVersion(tabId: string, fileVersion: string, fileText?: string): void {
  const open = models.get(tabId)
  if (open) Object.assign(open, { fileVersion, fileText: fileText && inLinesOf(open.model, fileText) })
}

/** What others wrote into the file comes to what was typed here, unless both changed the same lines: then false. */
export function mergeFileText(tabId: string, text: string, fileVersion: string): boolean {
  const open = models.get(tabId)
  if (open?.fileText === undefined) return false
  const { model } = open
  const theirs = inLinesOf(model, text)
  const merged = mergeTexts(open.fileText, model.getValue(), theirs)
  if (merged === undefined) return false
  // No undoing leads back to a text that the file still holds.
  Object.assign(open, { savedVersion: -1, fileVersion, fileText: theirs })
  replaceText(model, merged)
  return true
}

function disposeModel(tabId: string): void {
  models.get(tabId)?.model.dispose()
  models.delete(tabId)
}

function tellModified(tabId: string): void {
  const { model, savedVersion } = models.get(tabId)!
  changeTab(tabId, { isModified: model.getAlternativeVersionId() !== savedVersion })
}
