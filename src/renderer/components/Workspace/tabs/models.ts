import { monaco } from '../../CodeEditor/monaco'
import { changeTab, type EditorTab } from './useTabs'

type Model = monaco.editor.ITextModel

interface OpenModel {
  model: Model
  /** Of the text as it lies on the disk. */
  savedVersion: number
}

/** The texts of all open tabs, whichever pane shows them. */
const models = new Map<string, OpenModel>()

/** The text that a tab shows from now on. Undoing all changes makes it unmodified again. */
export function createModel({ id, name, language }: EditorTab, text: string): Model {
  const model = monaco.editor.createModel(
    text,
    language,
    monaco.Uri.from({ scheme: 'inmemory', authority: name, path: `/${id}` }),
  )
  models.set(id, { model, savedVersion: model.getAlternativeVersionId() })
  model.onDidChangeContent(() => tellModified(id))
  return model
}

export const modelOf = (tabId: string): Model | undefined => models.get(tabId)?.model
export const textOf = (tabId: string): string => modelOf(tabId)?.getValue() ?? ''

export const tabIdOf = (model: Model): string | undefined =>
  [...models].find(([, open]) => open.model === model)?.[0]

/** The disk holds what the model held at this version (`getAlternativeVersionId`). */
export function markSaved(tabId: string, version: number): void {
  const open = models.get(tabId)
  if (!open) return
  open.savedVersion = version
  tellModified(tabId)
}

export function disposeModel(tabId: string): void {
  models.get(tabId)?.model.dispose()
  models.delete(tabId)
}

function tellModified(tabId: string): void {
  const { model, savedVersion } = models.get(tabId)!
  changeTab(tabId, { isModified: model.getAlternativeVersionId() !== savedVersion })
}
